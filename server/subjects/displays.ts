import { randomUUID } from 'node:crypto'
import { type Call, type Routes, refuse, textOf } from '../call.ts'
import { issue, nameOf, typedCode } from '../secrets.ts'
import type { Shop } from '../shop.ts'

/**
 * Whoever keeps this server busy with guesses for as long as a code lasts finds it once in ten thousand times. So nobody is
 * shut out for guessing, which would stop the shop's own displays too.
 */
const CODE_LENGTH = 7
const CODE_MS = 10 * 60_000
/** A till publishes every 15 seconds; a display asks again as soon as it was answered. */
const ALIVE_MS = 40_000
const WAIT_MS = 20_000
const NAMELESS = 'Customer display'

interface Display {
  id: string
  name: string
  lastSeen: number
}

/** What a till shows its customers now, and who looks at it. It lives in memory: the till sends it again. */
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

  function stageOf(tillId: string): Stage {
    const known = stages.get(tillId)
    if (known) return known
    const displays = new Map<string, Display>()
    // Never a number from before a restart: a display that waits for the next would miss it.
    const stage: Stage = { seq: shop.now(), publishedAt: 0, displays, signatures: new Map(), waiting: new Set() }
    for (const [id, secret] of shop.secrets) {
      if (secret.tillId === tillId) displays.set(id, { id, name: secret.agent || NAMELESS, lastSeen: 0 })
    }
    stages.set(tillId, stage)
    return stage
  }

  /** A till or an account speaks for its own device only. */
  function tillOf({ principal, body, query }: Call): Stage {
    const tillId = textOf(body.tillId) || query.get('tillId') || ''
    if (!tillId || (principal.kind !== 'owner' && principal.deviceId !== tillId)) {
      refuse(403, 'FORBIDDEN', 'This display belongs to another till')
    }
    return stageOf(tillId)
  }

  const isAlive = ({ publishedAt }: Stage) => shop.now() - publishedAt < ALIVE_MS
  const wakeAll = ({ waiting }: Stage) => {
    for (const wake of waiting) wake()
  }

  const isPending = ({ pairing }: Stage) => pairing !== undefined && pairing.expiresAt > shop.now()
  const summary = (stage: Stage) => ({ displays: stage.displays.size > 0, pending: isPending(stage) })

  function pair(call: Call) {
    const code = typedCode(CODE_LENGTH)
    const expiresAt = shop.now() + CODE_MS
    tillOf(call).pairing = { code, expiresAt }
    return { code, expiresAt: new Date(expiresAt).toISOString(), server: call.home }
  }

  function list(call: Call) {
    const stage = tillOf(call)
    const items = [...stage.displays.values()].map(({ id, name, lastSeen }) => ({
      id,
      name,
      lastSeen: lastSeen ? new Date(lastSeen).toISOString() : '',
      online: shop.now() - lastSeen < ALIVE_MS,
    }))
    return { items, ...summary(stage) }
  }

  function disconnect({ param, principal }: Call) {
    const id = param('id')
    const tillId = shop.secrets.get(id)?.tillId
    if (!tillId || (principal.kind !== 'owner' && principal.deviceId !== tillId)) refuse(404, 'NOT_FOUND', 'Not found')
    shop.keep({ kind: 'secret', name: id, secret: null })
    const stage = stageOf(tillId ?? '')
    stage.displays.delete(id)
    wakeAll(stage)
    return { ok: true }
  }

  function publish(call: Call) {
    const stage = tillOf(call)
    const { snapshot } = call.body
    // Also a till that comes back with the same basket is news.
    const changed = !isAlive(stage) || JSON.stringify(stage.snapshot) !== JSON.stringify(snapshot)
    Object.assign(stage, { snapshot, publishedAt: shop.now() })
    if (changed) {
      stage.seq += 1
      wakeAll(stage)
    }
    return summary(stage)
  }

  function signature(call: Call) {
    const image = tillOf(call).signatures.get(call.query.get('id') ?? '')
    return image ? { status: 'signed', image } : { status: 'waiting' }
  }

  function claim({ body }: Call) {
    // The till shows it in two halves.
    const typed = textOf(body.code).toUpperCase().replace(/[\s-]/g, '')
    const found = [...stages].find(([, stage]) => isPending(stage) && stage.pairing?.code === typed)
    if (!found) return refuse(404, 'NOT_FOUND', 'Unknown or expired code')
    const [tillId, stage] = found
    const id = randomUUID()
    delete stage.pairing
    const name = textOf(body.name).slice(0, 60) || NAMELESS
    stage.displays.set(id, { id, name, lastSeen: shop.now() })
    return { token: issue(shop, { kind: 'display', tillId, agent: name }, id) }
  }

  /** The display's own stage: its token names it. */
  function ownStage({ token }: Call): Stage {
    const id = nameOf(token)
    const { tillId } = shop.secrets.get(id) ?? refuse(401, 'UNAUTHORIZED', 'This display is not paired')
    const stage = stageOf(tillId ?? '')
    const display = stage.displays.get(id)
    if (display) display.lastSeen = shop.now()
    return stage
  }

  async function feed(call: Call) {
    const stage = ownStage(call)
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
    // It may have been disconnected while it waited.
    const { seq, snapshot } = ownStage(call)
    return { seq, online: isAlive(stage), ...(seq !== since && { snapshot }) }
  }

  function sign(call: Call) {
    const image = textOf(call.body.image)
    if (!image.startsWith('data:image/png;base64,')) refuse(400, 'INVALID_MEDIA', 'A signature is a PNG image')
    const { signatures } = ownStage(call)
    // The till asks for one at a time.
    signatures.clear()
    signatures.set(textOf(call.body.id), image)
    return { ok: true }
  }

  return {
    'POST /api/display/pair': [['owner', 'device', 'staff'], pair],
    'GET /api/display/list': [['owner', 'device', 'staff'], list],
    'POST /api/display/publish': [['owner', 'device', 'staff'], publish],
    'GET /api/display/signature': [['owner', 'device', 'staff'], signature],
    'DELETE /api/display/:id': [['owner', 'device', 'staff'], disconnect],
    'POST /api/display/claim': [['anyone'], claim],
    'GET /api/display/feed': [['paired'], feed],
    'POST /api/display/sign': [['paired'], sign],
  }
}
