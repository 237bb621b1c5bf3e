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

/** Training mode of a till. The real workspace is set aside as a whole, and restored at the end. */

/** These would replace or erase the workspace that was set aside. */
export const TRAINING_BLOCKED_ACTIONS: readonly string[] = [
  ...['logout', 'start-demo', 'import-backup', 'reconnect', 'enroll-device', 'training-open'],
]

const QUEUE_STEP_MS = 100
const QUEUE_STEPS = 150

interface TrainingDeps {
  page: Document
  online(): boolean
  /** True if an enrolled till waits for a PIN. */
  locked(): boolean
  /** Shows the saved basket of a workspace. */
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
    isAllowed: (name, job) => trainingOutputAllowed(client.state, name, job),
    refusalText: () => t('training.noOutput'),
    onPrint: () => client.toast(t('training.noOutput'), { error: true }),
  })
  let isSending = false
  let isSwitching = false
  /** The watermark that is currently shown over receipts. Empty outside training. */
  let shownWatermark = ''

  const active = (): boolean => Boolean(client.envelope?.training) && isTrainingState(client.envelope?.state)
  const options = () => trainingOptions(client.state, page.activeStore)

  // ---------- the setting ----------

  function navRow(): Content {
    if (active() || !runsShop(client.role())) return null
    const subtitle = t(options().enabled ? 'training.subOn' : 'training.subOff')
    return listRow({ leading: uiIcon('task'), title: t('training.title'), subtitle, action: 'training-open' })
  }

  async function save(form: HTMLFormElement): Promise<void> {
    const previous = options()
    const isTicked = (name: string) => new FormData(form).has(name)
    const chosen = { enabled: isTicked('enabled'), printKitchen: isTicked('printKitchen') }
    if (chosen.enabled !== previous.enabled || chosen.printKitchen !== previous.printKitchen) {
      await client.command('training.configure', { storeId: page.activeStore, ...chosen })
    }
    finishSheet(client, t('training.saved'))
  }

  function openSettings(): void {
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
    const startButton =
      enabled &&
      primary(t('training.start'), 'training', '', { className: 'full', attrs: { 'data-training-action': 'start' } })
    const body = html`${fieldGroup('', switches, { help: t('training.help') })}${startButton}`
    client.showModal(t('training.title'), body, save, { name: 'training' })
  }

  // ---------- in and out ----------

  /** Tries to send the queue before the workspace is set aside. If it can't, the queue is kept in there. */
  async function flushQueue(): Promise<void> {
    const canSendQueue = () => deps.online() && !client.envelope?.demo && Boolean(client.envelope?.outbox.length)
    for (let step = 0; canSendQueue() && step < QUEUE_STEPS; step++) {
      if (!page.syncRunning) await client.sync(false).catch(() => undefined)
      if (canSendQueue()) await pause(QUEUE_STEP_MS)
    }
    // Pending answers of the server, and payments that wait for another till, belong to the real workspace.
    while (page.syncRunning || page.busy) await pause(QUEUE_STEP_MS)
  }

  /** Begins a training session, on a copy of the shop. */
  async function start(): Promise<void> {
    const storeId = page.activeStore
    if (!options().enabled) throw Object.assign(new Error(t('error.TRAINING_DISABLED')), { code: 'TRAINING_DISABLED' })
    const session = { sessionId: client.uid(), storeId, startedAt: client.now(), startedBy: client.actor() }
    await client.command('training.start', { id: session.sessionId, storeId })
    await flushQueue()
    const { activeStore, currentStaff, currentGrant } = page
    // The basket is set aside too. It's taken from the page before anything is stored, since the last taps may not be
    // saved yet.
    const cart = cartSnapshot(page)
    resetBasket(page)
    const switched = client.persist((real) => ({
      version: 1,
      state: trainingSandbox(real.state, session),
      outbox: [],
      demo: true,
      deviceId: real.deviceId,
      currentStaff,
      training: { sessionId: session.sessionId, storeId },
      trainingOf: { ...real, cart },
    }))
    await switched.catch((error) => {
      if (client.envelope) deps.restoreBasket({ ...client.envelope, cart })
      throw error
    })
    setActiveStore(page, activeStore)
    signInAs(page, currentStaff, currentGrant)
    finishSheet(client, t('training.started'))
  }

  /** Ends the training session, and restores the real workspace. */
  async function stop(): Promise<void> {
    const { envelope } = client
    if (!active() || !envelope || page.busy) return
    const { activeStore, currentStaff, currentGrant } = page
    const { sessionId: id = '', storeId = '' } = client.state.training ?? {}
    const trainingStop = { id, storeId, ...trainingCounts(client.state) }
    const restoreWorkspace = (training: Envelope): Envelope => {
      const real = training.trainingOf
      if (!real?.state) throw new Error(t('training.lost'))
      return { ...real, trainingStop }
    }
    await client.persist(restoreWorkspace)
    // An enrolled till asks for a PIN again, since another person may have trained.
    const isEnrolled = client.envelope?.principal?.kind === 'device'
    if (client.envelope) deps.restoreBasket(client.envelope)
    setActiveStore(page, activeStore)
    if (!isEnrolled) signInAs(page, currentStaff, currentGrant)
    finishSheet(client, t('training.stopped'))
  }

  /**
   * Ignores a second press: it would set aside the sandbox, and the end of training would lead back there instead of to
   * the real workspace.
   */
  async function switchOnce(change: () => Promise<void>): Promise<void> {
    if (isSwitching) return
    isSwitching = true
    try {
      await change()
    } finally {
      isSwitching = false
    }
  }

  /**
   * Reports the end of a session to the server. Only managers may, so it waits in the workspace until one is signed in.
   */
  async function sendStop(): Promise<void> {
    const pending = client.envelope?.trainingStop
    if (!pending || active() || isSending || page.busy || deps.locked() || !runsShop(client.role())) return
    isSending = true
    try {
      await client.command('training.stop', pending, { background: true })
      await client.persist(({ trainingStop: _, ...envelope }) => envelope)
    } catch {
      // Tried again at the next render.
    } finally {
      isSending = false
    }
  }

  // ---------- the marks on every screen ----------

  function showRibbon(): void {
    const existing = document.querySelector<HTMLElement>('.training-ribbon')
    if (!active()) {
      existing?.remove()
      return
    }
    const ribbon = existing ?? document.createElement('div')
    fill(
      ribbon,
      html`<b>${t('training.ribbon')}</b><button type="button" class="ghost small" data-action="training" data-training-action="stop">${t('training.exit')}</button>`,
    )
    if (existing) return
    ribbon.className = 'training-ribbon'
    ribbon.role = 'status'
    document.body.append(ribbon)
  }

  /** Without a watermark, removes the marks and allows outputs again. */
  function showMarks(watermark: string): void {
    shownWatermark = watermark
    const { dataset, style } = document.documentElement
    if (watermark) dataset.training = 'on'
    else delete dataset.training
    style.setProperty('--training-watermark', JSON.stringify(watermark))
    showRibbon()
    fence.setActive(watermark !== '')
  }

  /** Called at every render: updates the watermark and the output fence, and reports an ended session. */
  function apply(): void {
    const watermark = active() ? t('training.watermark') : ''
    if (watermark !== shownWatermark) showMarks(watermark)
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
      'training-open': openSettings,
      training: ({ dataset }) => switchOnce(dataset.trainingAction === 'start' ? start : stop),
    },
  } satisfies Screen & Record<string, unknown>
}
