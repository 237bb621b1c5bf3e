import { runsShop } from '../../shared/schemas/role-rights.ts'
import {
  isTrainingState,
  trainingCounts,
  trainingOutputAllowed,
  trainingSandbox,
} from '../../shared/training/sandbox.ts'
import { trainingOptions } from '../../shared/training/sessions.ts'
import { cartSnapshot, resetBasket } from '../client/basket.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { Screen } from '../client/screen.ts'
import { setActiveStore, signInAs } from '../client/signed-in.ts'
import type { Envelope } from '../device/envelope.ts'
import { fieldGroup, switchRow } from '../ui/fields.ts'
import { type Content, fill, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listRow, primary } from '../ui/kit.ts'
import { createOutputFence } from './output-fence.ts'

/** A till on which somebody practises: the real workspace is laid aside whole, and comes back as it was. */

/** They would replace or erase what was laid aside. */
export const TRAINING_BLOCKED_ACTIONS: readonly string[] = [
  ...['logout', 'start-demo', 'import-backup', 'reconnect', 'enroll-device', 'training-open'],
]

const QUEUE_STEP_MS = 100
const QUEUE_STEPS = 150

interface TrainingDeps {
  page: Document
  online(): boolean
  /** An enrolled till waits for a PIN. */
  locked(): boolean
  /** Shows the basket that a workspace was laid aside with. */
  restoreBasket(envelope: Envelope): void
}

type TrainingClient = Pick<
  Client,
  'envelope' | 'state' | 'page' | 't' | 'command' | 'persist' | 'sync' | 'actor' | 'role' | 'uid' | 'now' | OpensSheets
>

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

export function createTrainingUI(client: TrainingClient, deps: TrainingDeps) {
  const { t, page } = client
  const { page: document } = deps
  const fence = createOutputFence(document.defaultView, {
    allowed: (name, job) => trainingOutputAllowed(client.state, name, job),
    refusal: () => t('training.noOutput'),
    printed: () => client.toast(t('training.noOutput'), { error: true }),
  })
  let sending = false
  let switching = false
  /** The words over receipts, as the page shows them now; empty outside training. */
  let marked = ''

  const active = (): boolean => Boolean(client.envelope?.training) && isTrainingState(client.envelope?.state)
  const options = () => trainingOptions(client.state, page.activeStore)

  // ---------- the setting ----------

  function navRow(): Content {
    if (active() || !runsShop(client.role())) return null
    const subtitle = t(options().enabled ? 'training.subOn' : 'training.subOff')
    return listRow({ leading: uiIcon('task'), title: t('training.title'), subtitle, action: 'training-open' })
  }

  async function save(form: HTMLFormElement): Promise<void> {
    const stored = options()
    const ticked = (name: string) => new FormData(form).has(name)
    const chosen = { enabled: ticked('enabled'), printKitchen: ticked('printKitchen') }
    if (chosen.enabled !== stored.enabled || chosen.printKitchen !== stored.printKitchen) {
      await client.command('training.configure', { storeId: page.activeStore, ...chosen })
    }
    finishSheet(client, t('training.saved'))
  }

  function open(): void {
    if (!runsShop(client.role())) {
      client.toast(t('auth.roleDenied'), { error: true })
      return
    }
    const { enabled, printKitchen } = options()
    const switches = [
      switchRow({ name: 'enabled', label: t('training.allow'), help: t('training.allowHelp'), checked: enabled }),
      switchRow({
        name: 'printKitchen',
        label: t('training.printKitchen'),
        help: t('training.printKitchenHelp'),
        checked: printKitchen,
      }),
    ]
    const begin =
      enabled &&
      primary(t('training.start'), 'training', '', { className: 'full', attrs: { 'data-training-action': 'start' } })
    const body = html`${fieldGroup('', switches, { help: t('training.help') })}${begin}`
    client.showModal(t('training.title'), body, save, { name: 'training' })
  }

  // ---------- in and out ----------

  /** What the real till had to send goes out first, if it can; it is kept in any case. */
  async function queueSent(): Promise<void> {
    const queued = () => deps.online() && !client.envelope?.demo && Boolean(client.envelope?.outbox.length)
    for (let step = 0; queued() && step < QUEUE_STEPS; step++) {
      if (!page.syncRunning) await client.sync(false).catch(() => undefined)
      if (queued()) await pause(QUEUE_STEP_MS)
    }
    // An answer still under way belongs to the real workspace, and so does a payment that waits for the relay till.
    while (page.syncRunning || page.busy) await pause(QUEUE_STEP_MS)
  }

  async function start(): Promise<void> {
    const storeId = page.activeStore
    if (!options().enabled) throw Object.assign(new Error(t('error.TRAINING_DISABLED')), { code: 'TRAINING_DISABLED' })
    const session = { sessionId: client.uid(), storeId, startedAt: client.now(), startedBy: client.actor() }
    await client.command('training.start', { id: session.sessionId, storeId })
    await queueSent()
    const { activeStore, currentStaff, currentGrant } = page
    // The basket is laid aside too. Both happen first, since the last taps may be stored only a moment later.
    const cart = cartSnapshot(page)
    resetBasket(page)
    const begun = client.persist((real) => ({
      version: 1,
      state: trainingSandbox(real.state, session),
      outbox: [],
      demo: true,
      deviceId: real.deviceId,
      currentStaff,
      training: { sessionId: session.sessionId, storeId },
      trainingOf: { ...real, cart },
    }))
    await begun.catch((error) => {
      if (client.envelope) deps.restoreBasket({ ...client.envelope, cart })
      throw error
    })
    setActiveStore(page, activeStore)
    signInAs(page, currentStaff, currentGrant)
    finishSheet(client, t('training.started'))
  }

  async function stop(): Promise<void> {
    const { envelope } = client
    if (!active() || !envelope || page.busy) return
    const { activeStore, currentStaff, currentGrant } = page
    const { sessionId: id = '', storeId = '' } = client.state.training ?? {}
    const trainingStop = { id, storeId, ...trainingCounts(client.state) }
    const kept = (training: Envelope): Envelope => {
      const real = training.trainingOf
      if (!real?.state) throw new Error(t('training.lost'))
      return { ...real, trainingStop }
    }
    await client.persist(kept)
    // An enrolled till asks for a PIN again: whoever practised may not be who worked here before.
    const enrolled = client.envelope?.principal?.kind === 'device'
    if (client.envelope) deps.restoreBasket(client.envelope)
    setActiveStore(page, activeStore)
    if (!enrolled) signInAs(page, currentStaff, currentGrant)
    finishSheet(client, t('training.stopped'))
  }

  /** Pressed twice, the practice itself would be laid aside, and its end lead back into it instead of to the real till. */
  async function once(change: () => Promise<void>): Promise<void> {
    if (switching) return
    switching = true
    try {
      await change()
    } finally {
      switching = false
    }
  }

  /** The end is reported once a manager works here; until then it waits in the workspace. */
  async function sendStop(): Promise<void> {
    const pending = client.envelope?.trainingStop
    if (!pending || active() || sending || page.busy || deps.locked() || !runsShop(client.role())) return
    sending = true
    try {
      await client.command('training.stop', pending, { background: true })
      await client.persist(({ trainingStop: _, ...envelope }) => envelope)
    } catch {
      // Tried again at the next render.
    } finally {
      sending = false
    }
  }

  // ---------- the marks on every screen ----------

  function showRibbon(): void {
    const known = document.querySelector<HTMLElement>('.training-ribbon')
    if (!active()) {
      known?.remove()
      return
    }
    const ribbon = known ?? document.createElement('div')
    fill(
      ribbon,
      html`<b>${t('training.ribbon')}</b><button type="button" class="ghost small" data-action="training" data-training-action="stop">${t('training.exit')}</button>`,
    )
    if (known) return
    ribbon.className = 'training-ribbon'
    ribbon.role = 'status'
    document.body.append(ribbon)
  }

  function mark(watermark: string): void {
    marked = watermark
    const { dataset, style } = document.documentElement
    if (watermark) dataset.training = 'on'
    else delete dataset.training
    style.setProperty('--training-watermark', JSON.stringify(watermark))
    showRibbon()
    fence.set(watermark !== '')
  }

  /** Brings the marks, the fence and what is still to report in line with the workspace, at every render. */
  function apply(): void {
    const watermark = active() ? t('training.watermark') : ''
    if (watermark !== marked) mark(watermark)
    if (client.envelope?.trainingStop) void sendStop()
  }

  const blocks = (action: string): boolean => active() && TRAINING_BLOCKED_ACTIONS.includes(action)
  const refuse = (): void => client.toast(t('error.TRAINING_BLOCKED'), { error: true })

  return {
    navRow,
    apply,
    blocks,
    refuse,
    active,
    actions: {
      'training-open': open,
      training: ({ dataset }) => once(dataset.trainingAction === 'start' ? start : stop),
    },
  } satisfies Screen & Record<string, unknown>
}
