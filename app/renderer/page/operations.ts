import { createEvent } from './event.ts';

/**
 * Operations that modules call by name, without importing each other. A module adds its own by declaration merging,
 * beside the code that provides them.
 */
// biome-ignore lint/suspicious/noEmptyInterface: modules fill it
export interface PageOperations {}

type Name = keyof PageOperations;
type Arguments<Operation extends Name> = Parameters<PageOperations[Operation]>;
type Answer<Operation extends Name> = ReturnType<PageOperations[Operation]> | undefined;

const provided = new Map<string, (...given: unknown[]) => unknown>();
const hooks = { before: new Map<string, Hooks>(), after: new Map<string, Hooks>() };
type Hooks = ReturnType<typeof createEvent<unknown[]>>;

/** Each operation has one provider for the life of the page; nothing wraps or replaces it. */
export function provide(operations: Partial<PageOperations>): void {
  for (const [name, operation] of Object.entries(operations)) {
    if (provided.has(name)) throw new Error(`Two modules provide ${name}.`);
    provided.set(name, operation as (...given: unknown[]) => unknown);
  }
}

/** Whether the operation has a provider. Controls for one without are not shown. */
export const isProvided = (name: Name): boolean => provided.has(name);

/** Runs the operation. Until a module provides it, nothing happens. */
export function perform<Operation extends Name>(
  name: Operation,
  ...given: Arguments<Operation>
): Answer<Operation> {
  hooks.before.get(name)?.emit(...given);
  const answer = provided.get(name)?.(...given) as Answer<Operation>;
  hooks.after.get(name)?.emit(answer, ...given);
  return answer;
}

/** Runs the hook each time the operation is about to run. */
export function before<Operation extends Name>(
  name: Operation,
  hook: (...given: Arguments<Operation>) => void,
): void {
  hooksOf('before', name).on(hook as (...given: unknown[]) => void);
}

/** Runs the hook each time the operation has returned. A returned promise may still be pending. */
export function after<Operation extends Name>(
  name: Operation,
  hook: (answer: Answer<Operation>, ...given: Arguments<Operation>) => void,
): void {
  hooksOf('after', name).on(hook as (...given: unknown[]) => void);
}

function hooksOf(side: keyof typeof hooks, name: string): Hooks {
  const event = hooks[side].get(name) ?? createEvent<unknown[]>();
  hooks[side].set(name, event);
  return event;
}
