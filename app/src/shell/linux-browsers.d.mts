/**
 * Gives TypeScript callers the type of the plain JavaScript search.
 */
export function findLinuxBrowsers(environment: NodeJS.ProcessEnv): string[];
