import { SmallButton } from '../kit/SmallButton';

interface FormButtonsProps {
  readonly form: {
    readonly blocked: string | null;
    readonly offline: boolean;
    readonly flight: { readonly busy: boolean };
  };
  readonly clearLabel: string;
  /** Why there is nothing to clear, or why it can't be. */
  readonly clearBlocked: string | null;
  readonly onCancel: () => void;
  readonly onClear: () => void;
  readonly onSave: () => void;
}

/** The foot of a form about where one works. */
export function FormButtons(props: FormButtonsProps) {
  const { form, clearLabel, clearBlocked, onCancel, onClear, onSave } = props;
  const { blocked, offline, flight } = form;
  const isHeld = offline || flight.busy;
  return (
    <>
      <SmallButton label="Cancel" onPress={onCancel} />
      <SmallButton
        label={clearLabel}
        disabled={isHeld || clearBlocked !== null}
        accessibilityHint={clearBlocked ?? undefined}
        onPress={onClear}
      />
      <SmallButton
        primary
        label={flight.busy ? 'Saving…' : 'Save'}
        disabled={isHeld || blocked !== null}
        accessibilityHint={blocked ?? undefined}
        onPress={onSave}
      />
    </>
  );
}
