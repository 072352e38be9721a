/** The durable files of the workspace: how their folders are named, made, checked and told apart. */
export * from './evidence-paths.ts';
export * from './legacy-evidence-root.ts';
export * from './managed-directories.ts';
export * from './managed-layout.ts';
export * from './managed-names.ts';
export * from './managed-path-checks.ts';
