import { QrScanner, type QrScannerCopy } from '../device/QrScanner';
import { ModalWindow } from '../overlays/ModalWindow';

interface ScannerWindowProps {
  readonly copy: QrScannerCopy;
  /** Called once, with the first code seen. */
  readonly onScanned: (text: string) => void;
  readonly onClose: () => void;
}

/** The QR scanner as a window over the whole app. */
export const ScannerWindow = ({ copy, onScanned, onClose }: ScannerWindowProps) => (
  <ModalWindow label={copy.title} onBack={onClose}>
    <QrScanner copy={copy} busy={false} onScanned={onScanned} onCancel={onClose} />
  </ModalWindow>
);
