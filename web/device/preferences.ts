/** Undefined if the browser forbids it. */
export function preferences(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}
