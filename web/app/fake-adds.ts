/** What subjects that come later add to a screen, as long as none did: for screens tried by themselves. */
export const LATER = {
  checkout: { watchers: () => [], extras: () => [] },
}
