/** Keys that setup files must not contain, at any depth. */

/** Plans and prices of this product stay out of files that shops pass on. */
const COMMERCIAL =
  /(?<![a-z])(plan|offer|offre|abonnement|subscription|tier|billing|licence|license|tarif|forfait)(?![a-z])/i

const SECRET = /secret|token|passw|credential|signing|otp|recovery|salt|(api|private)_?key|^pin$|^pin_/i
const SECRET_CASE_SENSITIVE = /^pin[A-Z]|[a-z]Key$|_key$/

export function isSecretKey(key: string): boolean {
  return SECRET.test(key) || SECRET_CASE_SENSITIVE.test(key)
}

type GuardedKind = 'secret' | 'price, plan or offer'

function guardedKind(key: string): GuardedKind | null {
  if (isSecretKey(key)) return 'secret'
  return COMMERCIAL.test(key) ? 'price, plan or offer' : null
}

/**
 * Finds the first key of these kinds, in document order. `isKeyedById` tells which objects have ids as keys, which
 * aren't checked.
 */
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
    const guarded = findGuardedKey(member, kinds, isKeyedById, `${path}${key}.`)
    if (guarded) return guarded
  }
  return null
}
