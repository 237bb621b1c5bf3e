import { type ServerRequest, withParams } from '../transport.ts'
import type { SignDetail, SignRequest } from './ask.ts'
import type { SignText } from './snapshot.ts'

/** Asks the customer for a signature on their own screen; the till's pad works beside it. */

const SIGN_POLL_MS = 1_500
const SIGN_MS = 180_000
const PNG = 'data:image/png;base64,'

interface SignDeps {
  request: ServerRequest
  tillId(): string
  /** Somebody is there to sign. */
  ready(): boolean
  /** The request came, or is over. */
  changed(): void
}

export function createSignRequests({ request, tillId, ready, changed }: SignDeps) {
  let running: { asked: SignRequest; stop(): void } | null = null

  function end(): void {
    if (!running) return
    const { asked, stop } = running
    running = null
    stop()
    asked.onEnd()
    changed()
  }

  async function poll(asked: SignRequest): Promise<void> {
    const path = withParams('/api/display/signature', { tillId: tillId(), id: asked.id })
    try {
      const { status, image } = (await request('GET', path)) as { status?: string; image?: string }
      if (running?.asked !== asked || status !== 'signed' || !image?.startsWith(PNG)) return
      end()
      asked.onImage(image)
    } catch {
      // It is asked for again, and the till has a pad of its own.
    }
  }

  function take(detail: SignDetail): void {
    if ('cancel' in detail) {
      if (running?.asked.id === detail.id) end()
      return
    }
    detail.accepted = !running && ready()
    if (!detail.accepted) return
    const polling = setInterval(() => void poll(detail), SIGN_POLL_MS)
    const expiry = setTimeout(end, SIGN_MS)
    const stop = () => {
      clearInterval(polling)
      clearTimeout(expiry)
    }
    running = { asked: detail, stop }
    changed()
  }

  /** What is being signed now. */
  function text(): SignText | null {
    if (!running) return null
    const { id, title, text } = running.asked
    return { id, title, text }
  }

  return { take, text }
}
