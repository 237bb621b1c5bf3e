/**
 * The folder that the application is served from, ending in a slash. It follows from the address of this module, not of
 * the page: `/console` and a folder on somebody's server must find the same worker and the same calls.
 */
export function appRoot(): string {
  const here = import.meta.url
  return new URL(import.meta.env.DEV ? '../../' : '../', here).pathname
}
