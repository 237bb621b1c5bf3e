/** Short addresses that people type or scan, and what the page is asked for instead. */
const SHORT_CUTS: ReadonlyMap<string, string> = new Map([
  ['console', 'mode=console'],
  ['enroll', 'enroll=1'],
])

/** Where a short address leads; null for any other. A link's fragment stays with the browser. */
export function shortCut(path: string, query = ''): string | null {
  const [, folder = '', name = ''] = /^(\/(?:[^/\\].*\/)?)([a-z]+)\/?$/.exec(path) ?? []
  const parameter = SHORT_CUTS.get(name)
  if (!parameter) return null
  const others = query
    .replace(/^\?/, '')
    .split('&')
    .filter((part) => part && part !== parameter)
  return `${folder}?${[parameter, ...others].join('&')}`
}

/** The page of the customer's display, which is asked for as the till is, by a mode of its own. */
export const DISPLAY_PAGE = 'display.html'
export const asksDisplay = (query: string): boolean => /^\??(.*&)?mode=display(&|$)/.test(query)
