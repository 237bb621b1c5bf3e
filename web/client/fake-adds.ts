/** What subjects that come later add to a screen, as long as none did: for screens tried by themselves. */
export const LATER = {
  basket: { moneyHere: () => 0, pendingVoids: () => [], checkout: () => undefined },
  checkout: { watchers: () => [], extras: () => [] },
  inHand: { windows: { own: 'window', others: async () => [] }, isTyping: () => false },
}
