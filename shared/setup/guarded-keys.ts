/** Keys that no file about the setup of a shop may carry, wherever they stand. */

/** What this very program is sold for stays out of files that shops pass on. */
const COMMERCIAL =
  /(?<![a-z])(plan|offer|offre|abonnement|subscription|tier|billing|licence|license|tarif|forfait)(?![a-z])/i

const SECRET = /secret|token|passw|credential|signing|otp|recovery|salt|(api|private)_?key|^pin$|^pin_/i
const SECRET_AS_WRITTEN = /^pin[A-Z]|[a-z]Key$|_key$/

export function isSecretKey(key: string): boolean {
  return SECRET.test(key) || SECRET_AS_WRITTEN.test(key)
}

/** The path of the first key, in document order, that the test refuses; ids that serve as keys are not judged. */
export function findKey(
  value: unknown,
  refuses: (key: string) => boolean,
  isId: (path: string) => boolean = () => false,
  path = '',
): string | null {
  if (typeof value !== 'object' || value === null) return null
  for (const [key, member] of Object.entries(value)) {
    if (!isId(path) && refuses(key)) return path + key
    const found = findKey(member, refuses, isId, `${path}${key}.`)
    if (found !== null) return found
  }
  return null
}

export const isCommercialKey = (key: string): boolean => COMMERCIAL.test(key)

export const commercialKey = (value: unknown): string | null => findKey(value, isCommercialKey)
