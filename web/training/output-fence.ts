import { TRAINING_OUTPUTS } from '../../shared/training/sandbox.ts'
import type { BridgeHost } from '../device/hardware/bridge.ts'

/** Keeps what is practised inside the till: no paper, no open drawer, no charged card. */

interface FenceRules {
  allowed(name: string, job: unknown): boolean
  /** What a call that was kept back is told. */
  refusal(): string
  /** The browser's print dialog was asked for. */
  printed(): void
}

type Host = Pick<Window, 'print'> & BridgeHost
type App = Record<string, unknown>

export function createOutputFence(host: Host | null, { allowed, refusal, printed }: FenceRules) {
  let real: { app: unknown; print: () => void } | null = null

  const guarded = (app: App): App =>
    new Proxy(app, {
      get(target, name) {
        const member = target[String(name)]
        if (typeof member !== 'function') return member
        if (!TRAINING_OUTPUTS.includes(String(name))) return member.bind(target)
        return (...job: unknown[]) =>
          allowed(String(name), job[0])
            ? member.apply(target, job)
            : JSON.stringify({ ok: false, code: 'TRAINING_NO_OUTPUT', error: refusal() })
      },
    })

  function set(on: boolean): void {
    if (!host || on === (real !== null)) return
    if (on) {
      real = { app: host.Tobrena, print: host.print }
      host.print = printed
      if (host.Tobrena) host.Tobrena = guarded(host.Tobrena as App)
    } else if (real) {
      host.print = real.print
      if (real.app) host.Tobrena = real.app
      real = null
    }
  }

  return { set }
}
