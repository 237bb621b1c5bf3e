/** Keys that no file about the setup of a shop may carry, wherever they stand. */

/** What this very program is sold for stays out of files that shops pass on. */
const COMMERCIAL =
  /(?<![a-z])(plan|offer|offre|abonnement|subscription|tier|billing|licence|license|tarif|forfait)(?![a-z])/i

const SECRET = /secret|token|passw|credential|signing|otp|recovery|salt|(api|private)_?key|^pin$|^pin_/i
const SECRET_AS_WRITTEN = /^pin[A-Z]|[a-z]Key$|_key$/

export function isSecretKey(key: string): boolean {
  return SECRET.test(key) || SECRET_AS_WRITTEN.test(key)
}

type GuardedKind = 'secret' | 'price, plan or offer'

function guardedKind(key: string): GuardedKind | null {
  if (isSecretKey(key)) return 'secret'
  return COMMERCIAL.test(key) ? 'price, plan or offer' : null
}

/** The first key, in document order, of one of these kinds; ids that serve as keys are not judged. */
export function findGuardedKey(
  value: unknown,
  kinds: readonly GuardedKind[],
  isKeyedById: (path: string) => boolean = () => false,
  path = '',
): { path: string; kind: GuardedKind } | null {
  if (typeof value !== 'object' || value === null) return null
  for (const [key, member] of Object.entries(value)) {
    const kind = isKeyedById(path) ? null : guardedKind(key)
    if (kind && kinds.includes(kind)) return { path: path + key, kind }
    const found = findGuardedKey(member, kinds, isKeyedById, `${path}${key}.`)
    if (found) return found
  }
  return null
}
