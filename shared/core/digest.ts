/**
 * Short, non-cryptographic hashes that tills and the server compute alike. They tell values apart and keep no secret.
 */

const OFFSET_BASES = [0x811c9dc5, 0x01000193, 0x5bd1e995, 0x9e3779b9]
const FNV_PRIME = 16777619

export function fnv1a(text: string, offsetBasis: number): number {
  let hash = offsetBasis
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME)
  return hash >>> 0
}

/** 32 hexadecimal digits. */
export function longFingerprint(text: string): string {
  return OFFSET_BASES.map((basis) => fnv1a(text, basis).toString(16).padStart(8, '0')).join('')
}
