/** Stubs of what other subjects add to a screen, for tests of one screen. */
export const STUB_DEPS = {
  basket: { unbookedMoney: () => 0, pendingVoids: () => [], checkout: () => undefined },
  checkout: { watchers: () => [], extras: () => [] },
  inHand: { windows: { own: 'window', others: async () => [] }, isTyping: () => false },
}
