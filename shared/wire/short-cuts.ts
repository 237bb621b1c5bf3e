/** Query parameters for short addresses that people type or scan. */
const PARAMETER_BY_NAME: ReadonlyMap<string, string> = new Map([
  ['console', 'mode=console'],
  ['enroll', 'enroll=1'],
])

/** Returns the full address, or null for any other path. Browsers keep the fragment. */
export function resolveShortCut(path: string, query = ''): string | null {
  const [, folder = '', name = ''] = /^(\/(?:[^/\\].*\/)?)([a-z]+)\/?$/.exec(path) ?? []
  const parameter = PARAMETER_BY_NAME.get(name)
  if (!parameter) return null
  const others = query
    .replace(/^\?/, '')
    .split('&')
    .filter((part) => part && part !== parameter)
  return `${folder}?${[parameter, ...others].join('&')}`
}

/** The customer display has its own page, requested by `mode=display`. */
export const DISPLAY_PAGE = 'display.html'
export const isDisplayQuery = (query: string): boolean => /^\??(.*&)?mode=display(&|$)/.test(query)
