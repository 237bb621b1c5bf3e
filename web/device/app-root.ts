/**
 * The folder that the application is served from, ending in a slash. It is derived from this module's address and not
 * the page's, so that `/console` and subfolders find the same worker and API.
 */
export function appRoot(): string {
  const moduleUrl = import.meta.url
  return new URL(import.meta.env.DEV ? '../../' : '../', moduleUrl).pathname
}
