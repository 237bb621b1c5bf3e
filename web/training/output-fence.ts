/*
 * Swaps the browser's print function and the device's `Tobrena` object for guarded ones while
 * active, and puts the originals back afterwards.
 */
import { TRAINING_OUTPUTS } from '../../shared/training/sandbox.ts'
import type { BridgeHost } from '../device/hardware/bridge.ts'

/** Blocks outputs in training: no paper, no open drawer, no charged card. */

interface FenceRules {
  /**
   * `job` is the first argument of the call. The others aren't checked.
   */
  isAllowed(name: string, job: unknown): boolean
  /** The error text that blocked calls return. */
  refusalText(): string
  /** Called instead of the browser's print dialog. */
  onPrint(): void
}

type Host = Pick<Window, 'print'> & BridgeHost
type App = Record<string, unknown>

export function createOutputFence(host: Host | null, { isAllowed, refusalText, onPrint }: FenceRules) {
  // Doubles as the state: null means that the fence is off.
  let originals: { app: unknown; print: () => void } | null = null

  const guardApp = (app: App): App =>
    new Proxy(app, {
      get(target, name) {
        const member = target[String(name)]
        if (typeof member !== 'function') return member
        // Bound to the real object, so that methods don't run with the proxy as `this`.
        if (!TRAINING_OUTPUTS.includes(String(name))) return member.bind(target)
        // Permission is asked at each call and not at lookup, so a function kept by a caller
        // follows later changes. A refusal is returned as JSON text and not thrown.
        return (...job: unknown[]) =>
          isAllowed(String(name), job[0])
            ? member.apply(target, job)
            : JSON.stringify({ ok: false, code: 'TRAINING_NO_OUTPUT', error: refusalText() })
      },
    })

  function setActive(isActive: boolean): void {
    // Repeating a state does nothing. Otherwise a second activation would save the guards as
    // originals, and the real functions would be lost.
    if (!host || isActive === (originals !== null)) return
    if (isActive) {
      originals = { app: host.Tobrena, print: host.print }
      host.print = onPrint
      // In a browser without the device object, only printing is replaced.
      if (host.Tobrena) host.Tobrena = guardApp(host.Tobrena as App)
    } else if (originals) {
      host.print = originals.print
      if (originals.app) host.Tobrena = originals.app
      originals = null
    }
  }

  return { setActive }
}
