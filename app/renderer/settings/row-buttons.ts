import { settingsChannels } from '../../src/shared/channels/settings.ts';
import { icon, make } from '../page/elements.ts';
import { gateOf } from '../page/role-gates.ts';

interface RowButton {
  readonly title: string;
  /** Names the row for screen readers. */
  readonly label: string;
  /** Lets the focus find the button again after a redraw. */
  readonly id?: string;
}

export function editButton(names: RowButton, onPress: () => unknown): HTMLElement {
  const button = rowButton(names, 'icon-btn', 'pen');
  button.addEventListener('click', onPress);
  return button;
}

/** Ignores the second half of a double click, which would delete the row that has moved up. */
export function deleteButton(names: RowButton, onPress: () => unknown): HTMLElement {
  const button = rowButton(names, 'icon-btn danger', 'trash');
  button.addEventListener('click', ({ detail }) => detail <= 1 && onPress());
  return button;
}

const rowButton = ({ title, label, id }: RowButton, look: string, iconName: string): HTMLElement =>
  make(
    'button',
    { type: 'button', class: look, id, title, 'aria-label': label, ...gateOf(settingsChannels.settingsSet) },
    icon(iconName),
  );
