const STEP = 60

/** As long as the till takes for most commands. */
export const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, STEP))
