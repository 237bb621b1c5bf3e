/*
 * Runs one signature request at a time: it accepts a request, polls the server for the image, and
 * stops on a signature, a cancel or a timeout. While it runs, `textToSign` supplies the text for
 * the display, and `onChange` tells when that text appears or goes.
 */
import { type ServerRequest, withParams } from '../transport.ts'
import type { SignDetail, SignRequest } from './ask.ts'
import type { SignText } from './snapshot.ts'

/** Requests a signature on the customer display. The till's own pad works at the same time. */

const SIGN_POLL_MS = 1_500
const SIGN_MS = 180_000
const PNG = 'data:image/png;base64,'

interface SignDeps {
  request: ServerRequest
  tillId(): string
  /** A display is connected. */
  isReady(): boolean
  /** Called when a request starts or ends. */
  onChange(): void
}

export function createSignRequests({ request, tillId, isReady, onChange }: SignDeps) {
  let running: { signRequest: SignRequest; stop(): void } | null = null

  // Clears `running` first, so that the callbacks already see no request and a second call does
  // nothing.
  function end(): void {
    if (!running) return
    const { signRequest, stop } = running
    running = null
    stop()
    signRequest.onEnd()
    onChange()
  }

  async function poll(signRequest: SignRequest): Promise<void> {
    const path = withParams('/api/display/signature', { tillId: tillId(), id: signRequest.id })
    try {
      const { status, image } = (await request('GET', path)) as { status?: string; image?: string }
      // An answer can arrive after its request was cancelled or replaced, so it counts only if the
      // same request still runs.
      if (running?.signRequest !== signRequest || status !== 'signed' || !image?.startsWith(PNG)) return
      end()
      signRequest.onImage(image)
    } catch {
      // The next poll tries again.
    }
  }

  function handleRequest(detail: SignDetail): void {
    if ('cancel' in detail) {
      if (running?.signRequest.id === detail.id) end()
      return
    }
    // The answer goes back on `detail` itself. A second request is declined, not queued.
    detail.accepted = !running && isReady()
    if (!detail.accepted) return
    const polling = setInterval(() => void poll(detail), SIGN_POLL_MS)
    const expiry = setTimeout(end, SIGN_MS)
    const stop = () => {
      clearInterval(polling)
      clearTimeout(expiry)
    }
    running = { signRequest: detail, stop }
    onChange()
  }

  function textToSign(): SignText | null {
    if (!running) return null
    const { id, title, text } = running.signRequest
    return { id, title, text }
  }

  return { handleRequest, textToSign }
}
