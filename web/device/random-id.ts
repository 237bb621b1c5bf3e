/** Uses the prefix only on pages without HTTPS, where browsers have no `randomUUID`. */
export function randomId(prefix: string): string {
  return globalThis.crypto?.randomUUID?.() ?? `${prefix}-${Date.now()}-${Math.random().toString(36).slice(2)}`
}
