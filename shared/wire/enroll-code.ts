/** The single-use code that sets up a till, and the link that contains it. */

/** Without 0, 1, I, L and O, which are easily confused. */
export const ENROLL_CODE = /^[2-9A-HJKMNP-Z]{10}$/
const GROUP_LENGTH = 5

/** Normalizes a typed code: upper case, without blanks and hyphens. */
export const enrollCode = (text: string): string => text.toUpperCase().replace(/[\s-]/g, '')

export const groupedCode = (code: string): string =>
  code.length > GROUP_LENGTH ? `${code.slice(0, GROUP_LENGTH)}-${code.slice(GROUP_LENGTH)}` : code

/** Reads `#CODE` or `#code=CODE`. Null if there is no valid code. */
export function codeInFragment(hash: string): string | null {
  try {
    const code = enrollCode(decodeURIComponent(hash.replace(/^#/, '')).replace(/^code=/i, ''))
    return ENROLL_CODE.test(code) ? code : null
  } catch {
    return null
  }
}

/** The content of the QR code: the server's address and the code. */
export const enrollUrl = (base: string, code: string): string => `${base.replace(/\/+$/, '')}/enroll#${code}`
