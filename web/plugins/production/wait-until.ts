const CHECK_INTERVAL_MS = 60

/**
 * Resolves once the condition holds, but never synchronously. Checks again after about the time that most commands
 * take.
 */
export async function waitUntil(condition: () => boolean): Promise<void> {
  for (let delay = 0; delay === 0 || !condition(); delay = CHECK_INTERVAL_MS)
    await new Promise((resolve) => setTimeout(resolve, delay))
}
