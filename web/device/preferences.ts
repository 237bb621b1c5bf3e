/** The device's small store, for choices and counts; a browser may forbid it. */
export function preferences(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}
