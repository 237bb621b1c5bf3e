import { randomUUID } from 'node:crypto'
import { type Call, isCallingDevice, type Routes, refuse, trimmedText } from '../call.ts'
import { issueSecret, randomCode, secretName } from '../secrets.ts'
import type { Shop } from '../shop.ts'

/**
 * Guessing at full speed for a code's lifetime finds it with a chance of 1 in 10,000. So guesses aren't limited, which
 * would also block the shop's own displays.
 */
const CODE_LENGTH = 7
const CODE_MS = 10 * 60_000
/** Tills publish every 15 seconds, and displays ask continuously. */
const ONLINE_MS = 40_000
const WAIT_MS = 20_000
const DEFAULT_NAME = 'Customer display'

interface Display {
  id: string
  name: string
  lastSeen: number
}

/** The content for a till's customer displays. It is in memory only, since the till sends it again. */
interface Stage {
  seq: number
  publishedAt: number
  snapshot?: unknown
  pairing?: { code: string; expiresAt: number }
  displays: Map<string, Display>
  signatures: Map<string, string>
  waiting: Set<() => void>
}

export function displayRoutes(shop: Shop): Routes {
  const stages = new Map<string, Stage>()

  function getStage(tillId: string): Stage {
    const existing = stages.get(tillId)
    if (existing) return existing
    const displays = new Map<string, Display>()
    // Starts at the time, so that no number from before a restart repeats. Displays wait for a new one.
    const stage: Stage = { seq: shop.now(), publishedAt: 0, displays, signatures: new Map(), waiting: new Set() }
    for (const [id, secret] of shop.secrets) {
      if (secret.tillId === tillId) displays.set(id, { id, name: secret.agent || DEFAULT_NAME, lastSeen: 0 })
    }
    stages.set(tillId, stage)
    return stage
  }

  /** Callers may only manage the displays of their own device. */
  function tillStage({ principal, body, query }: Call): Stage {
    const tillId = trimmedText(body.tillId) || query.get('tillId') || ''
    if (!tillId || !isCallingDevice(principal, tillId)) {
      refuse(403, 'FORBIDDEN', 'This display belongs to another till')
    }
    return getStage(tillId)
  }

  const isOnline = ({ publishedAt }: Stage) => shop.now() - publishedAt < ONLINE_MS
  const wakeAll = ({ waiting }: Stage) => {
    for (const wake of waiting) wake()
  }

  const isPending = ({ pairing }: Stage) => pairing !== undefined && pairing.expiresAt > shop.now()
  const summary = (stage: Stage) => ({ displays: stage.displays.size > 0, pending: isPending(stage) })

  function createPairingCode(call: Call) {
    const code = randomCode(CODE_LENGTH)
    const expiresAt = shop.now() + CODE_MS
    tillStage(call).pairing = { code, expiresAt }
    return { code, expiresAt: new Date(expiresAt).toISOString(), server: call.baseUrl }
  }

  function listDisplays(call: Call) {
    const stage = tillStage(call)
    const items = [...stage.displays.values()].map(({ id, name, lastSeen }) => ({
      id,
      name,
      lastSeen: lastSeen ? new Date(lastSeen).toISOString() : '',
      online: shop.now() - lastSeen < ONLINE_MS,
    }))
    return { items, ...summary(stage) }
  }

  function disconnect({ param, principal }: Call) {
    const id = param('id')
    const tillId = shop.secrets.get(id)?.tillId
    if (!tillId || !isCallingDevice(principal, tillId)) refuse(404, 'NOT_FOUND', 'Not found')
    shop.record({ kind: 'secret', name: id, secret: null })
    const stage = getStage(tillId ?? '')
    stage.displays.delete(id)
    wakeAll(stage)
    return { ok: true }
  }

  function publish(call: Call) {
    const stage = tillStage(call)
    const { snapshot } = call.body
    // A till that was offline counts as changed, even with the same basket.
    const changed = !isOnline(stage) || JSON.stringify(stage.snapshot) !== JSON.stringify(snapshot)
    Object.assign(stage, { snapshot, publishedAt: shop.now() })
    if (changed) {
      stage.seq += 1
      wakeAll(stage)
    }
    return summary(stage)
  }

  function getSignature(call: Call) {
    const image = tillStage(call).signatures.get(call.query.get('id') ?? '')
    return image ? { status: 'signed', image } : { status: 'waiting' }
  }

  function pairDisplay({ body }: Call) {
    // Codes are shown with a separator.
    const typed = trimmedText(body.code).toUpperCase().replace(/[\s-]/g, '')
    const found = [...stages].find(([, stage]) => isPending(stage) && stage.pairing?.code === typed)
    if (!found) return refuse(404, 'NOT_FOUND', 'Unknown or expired code')
    const [tillId, stage] = found
    const id = randomUUID()
    delete stage.pairing
    const name = trimmedText(body.name).slice(0, 60) || DEFAULT_NAME
    stage.displays.set(id, { id, name, lastSeen: shop.now() })
    return { token: issueSecret(shop, { kind: 'display', tillId, agent: name }, id) }
  }

  /** The content for the calling display. Notes that the display was seen. */
  function visitStage({ token }: Call): Stage {
    const id = secretName(token)
    const { tillId } = shop.secrets.get(id) ?? refuse(401, 'UNAUTHORIZED', 'This display is not paired')
    const stage = getStage(tillId ?? '')
    const display = stage.displays.get(id)
    if (display) display.lastSeen = shop.now()
    return stage
  }

  /** Answers once there is new content, or after `WAIT_MS`. */
  async function waitForContent(call: Call) {
    const stage = visitStage(call)
    const since = Number(call.query.get('since')) || 0
    if (stage.seq === since || !stage.snapshot) {
      await new Promise<void>((resolve) => {
        const wake = () => {
          clearTimeout(timer)
          stage.waiting.delete(wake)
          resolve()
        }
        const timer = setTimeout(wake, WAIT_MS)
        stage.waiting.add(wake)
      })
    }
    // Read again, since the display may have been disconnected meanwhile.
    const { seq, snapshot } = visitStage(call)
    return { seq, online: isOnline(stage), ...(seq !== since && { snapshot }) }
  }

  function saveSignature(call: Call) {
    const image = trimmedText(call.body.image)
    if (!image.startsWith('data:image/png;base64,')) refuse(400, 'INVALID_MEDIA', 'A signature is a PNG image')
    const { signatures } = visitStage(call)
    // A till requests one signature at a time.
    signatures.clear()
    signatures.set(trimmedText(call.body.id), image)
    return { ok: true }
  }

  return {
    'POST /api/display/pair': [['owner', 'device', 'staff'], createPairingCode],
    'GET /api/display/list': [['owner', 'device', 'staff'], listDisplays],
    'POST /api/display/publish': [['owner', 'device', 'staff'], publish],
    'GET /api/display/signature': [['owner', 'device', 'staff'], getSignature],
    'DELETE /api/display/:id': [['owner', 'device', 'staff'], disconnect],
    'POST /api/display/claim': [['anyone'], pairDisplay],
    'GET /api/display/feed': [['paired'], waitForContent],
    'POST /api/display/sign': [['paired'], saveSignature],
  }
}
