/** The one-time code that makes a device a till, and the link that carries it. */

/** Without 0, 1, I, L and O, which look alike. */
export const ENROLL_CODE = /^[2-9A-HJKMNP-Z]{10}$/
const GROUP = 5

export const enrollCode = (text: string): string => text.toUpperCase().replace(/[\s-]/g, '')

export const groupedCode = (code: string): string =>
  code.length > GROUP ? `${code.slice(0, GROUP)}-${code.slice(GROUP)}` : code

/** The code in a link's fragment, which may name it; null when there is no valid one. */
export function codeInFragment(hash: string): string | null {
  try {
    const code = enrollCode(decodeURIComponent(hash.replace(/^#/, '')).replace(/^code=/i, ''))
    return ENROLL_CODE.test(code) ? code : null
  } catch {
    return null
  }
}

/** What the new till's camera reads: where its server is, and the code. */
export const enrollUrl = (base: string, code: string): string => `${base.replace(/\/+$/, '')}/enroll#${code}`
