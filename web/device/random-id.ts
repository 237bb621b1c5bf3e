/** An id that no other device makes; pages that a shop serves without a certificate lack the browser's own. */
export function randomId(prefix: string): string {
  return globalThis.crypto?.randomUUID?.() ?? `${prefix}-${Date.now()}-${Math.random().toString(36).slice(2)}`
}
