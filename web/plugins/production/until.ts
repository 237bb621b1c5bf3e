const STEP = 60

/** Goes on once something is so, and never within the tap that asked: it looks again after as long as most commands take. */
export async function until(isSo: () => boolean): Promise<void> {
  for (let wait = 0; wait === 0 || !isSo(); wait = STEP) await new Promise((goOn) => setTimeout(goOn, wait))
}
