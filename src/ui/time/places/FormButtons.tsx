import { ActionButton } from '../../controls/ActionButton';

interface FormButtonsProps {
  readonly form: {
    readonly blocked: string | null;
    readonly offline: boolean;
    readonly flight: { readonly busy: boolean };
  };
  readonly clearLabel: string;
  /** Why clearing isn't possible; null if it is. */
  readonly clearBlocked: string | null;
  readonly onCancel: () => void;
  readonly onClear: () => void;
  readonly onSave: () => void;
}

/** The buttons of the forms about work locations. */
export function FormButtons(props: FormButtonsProps) {
  const { form, clearLabel, clearBlocked, onCancel, onClear, onSave } = props;
  const { blocked, offline, flight } = form;
  const isHeld = offline || flight.busy;
  return (
    <>
      <ActionButton tone="plain" label="Cancel" onPress={onCancel} />
      <ActionButton
        tone="plain"
        label={clearLabel}
        disabled={isHeld || clearBlocked !== null}
        hint={clearBlocked ?? undefined}
        onPress={onClear}
      />
      <ActionButton
        label={flight.busy ? 'Saving…' : 'Save'}
        disabled={isHeld || blocked !== null}
        hint={blocked ?? undefined}
        onPress={onSave}
      />
    </>
  );
}
