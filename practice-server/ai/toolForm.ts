import type { Concern } from '../concern';
import { BACK_TO_PRACTICE, escapeHtml, practicePage } from '../http/pages';
import { withFields } from '../http/routes';
import { AI_DEEDS, actAsAi } from './aiActing';
import { writeAsAi } from './aiWriting';

/** Forms on the page /practice with which a person can act as an AI tool, to see what the app shows. */
export const toolForm: Concern = {
  practiceForm: `<h2>Write as an AI tool</h2>
<p>Make a token in the app under “AI access”, and use it here as the tool would.</p>
<form method="post" action="/practice/ai">
  <label>Token <input name="token" required></label>
  <label>To <input name="to" required placeholder="Ben#1234"></label>
  <label>Text <input name="body" required></label>
  <button>Send</button>
</form>
<form method="post" action="/practice/ai/deed">
  <label>Token <input name="token" required></label>
  ${[...AI_DEEDS].map(([name, { label }]) => `<button name="deed" value="${name}">${label}</button>`).join('\n  ')}
</form>`,
  routes: {
    'POST /practice/ai': withFields(({ token = '', to = '', body = '' }, hub) => {
      const { outcome, message = '' } = writeAsAi(token.trim(), to.trim(), body, hub);
      return practicePage(`The message was ${outcome}`, `<p>${escapeHtml(message)}</p>${BACK_TO_PRACTICE}`);
    }),
    'POST /practice/ai/deed': withFields(({ token = '', deed = '' }, hub) => {
      const read = actAsAi(token.trim(), deed, hub);
      const lines = read?.map((line) => `<li>${escapeHtml(line)}</li>`).join('') ?? '';
      return practicePage(
        read ? 'Done' : 'This token doesn’t allow that',
        `<ul>${lines}</ul>${BACK_TO_PRACTICE}`,
      );
    }),
  },
};
