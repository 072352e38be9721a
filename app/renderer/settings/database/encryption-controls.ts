/*
 * Turns one encryption status into the look of five buttons: which can be pressed, which are
 * hidden and what they say. No state is kept between calls, so each call works out every button
 * anew from the status it gets. The focused element is noted before the first button changes and
 * handed on after the last, since a button that was just disabled or hidden is no place for the
 * focus.
 */
import type { CaseDbEncryptionStatus } from '../../../src/shared/backup/encryption.ts';
import { el, icon } from '../../page/elements.ts';
import { passFocusOn } from '../../page/keep-focus.ts';

/**
 * Without a label, `isPressed`, `icon` and `title` have no effect, because drawControl stops
 * before it reads them.
 */
interface ControlState {
  readonly isEnabled: boolean;
  readonly isHidden?: boolean;
  readonly isPressed?: boolean;
  readonly label?: string;
  readonly icon?: string;
  readonly title?: string;
}

/** Offers what the status allows, and says on the buttons what this device does now. */
export function drawEncryptionControls(status: CaseDbEncryptionStatus): void {
  const { supportsEncryption, enabled, unlocked, deviceRemember } = status;
  const { available, configured, remembered } = deviceRemember;
  const canChange = supportsEncryption && enabled;
  const focused = document.activeElement;

  // Where encryption is neither supported nor enabled, this button stays visible but disabled, and
  // its counterpart is hidden.
  drawControl('enable', { isEnabled: supportsEncryption && !enabled, isHidden: enabled });
  drawControl('disable', { isEnabled: canChange, isHidden: !enabled });
  drawControl('remember-device', {
    isEnabled: canChange && unlocked && available && !remembered,
    isPressed: remembered,
    ...(remembered
      ? {
          icon: 'check',
          label: 'Remembered on This Device',
          title: 'This device already has an OS-protected database unlock saved.',
        }
      : {
          icon: 'key',
          label: 'Remember on This Device',
          title: 'Save an OS-protected database unlock for this device.',
        }),
  });
  // This button follows `configured`, while the one above follows `remembered`. With `configured`
  // true and `remembered` false, an unlocked and available device can therefore be offered both.
  drawControl('forget-device', {
    isEnabled: canChange && configured,
    isPressed: configured,
    icon: 'trash',
    label: configured ? 'Forget DB Unlock on This Device' : 'No Saved DB Unlock on This Device',
  });
  drawControl('require-passphrase', {
    isEnabled: canChange && configured,
    isPressed: !configured,
    ...(configured
      ? {
          icon: 'user-lock',
          label: 'Require Passphrase Every Launch',
          title: 'Remove the saved device unlock so QEL asks for the passphrase after every sign-in.',
        }
      : {
          icon: 'check',
          label: 'Require Passphrase Every Launch (Active)',
          title: 'This device is already set to require the database passphrase after every sign-in.',
        }),
  });
  passFocusOn(focused, el('db-encryption-section'));
}

function drawControl(name: string, { isEnabled, isHidden = false, ...look }: ControlState): void {
  const button = el<HTMLButtonElement>(`db-encryption-${name}-btn`);
  button.disabled = !isEnabled;
  button.hidden = isHidden;
  if (!look.label) return;
  button.ariaPressed = String(look.isPressed);
  button.title = look.title ?? '';
  button.replaceChildren(icon(look.icon ?? ''), look.label);
}
