import { omitEmpty } from '../../shared/core/json.ts'
import { DEMO_PIN } from '../../shared/setup/demo.ts'
import type { State } from '../../shared/state/model.ts'
import { type PullAnswer, readPull } from '../../shared/wire/exchange.ts'
import type { Principal } from '../../shared/wire/principal.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import type { Identity } from '../client/identity.ts'
import { openPage } from '../client/on-screen.ts'
import { enterWorkspace } from '../client/page-memory.ts'
import type { Envelope } from '../device/envelope.ts'
import { failure } from '../device/failure.ts'
import { clearMediaCache } from '../device/media.ts'
import { assertNothingPending } from '../device/refused/quarantine.ts'
import { getLanguage, loadMissingTexts, t } from '../i18n.ts'
import { formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { focusWorkField } from '../ui/page-focus.ts'
import { notice } from '../ui/states.ts'
import type { ServerAccess } from './server-access.ts'
import { type SessionWatcher, saveDrafts } from './session-watcher.ts'

/** Opens and closes the workspace of a device, which has one at a time. */

type SessionClient = Pick<
  Client,
  'envelope' | 'page' | 'request' | 'persist' | 'sync' | 'homeView' | 'uid' | 'now' | OpensSheets
>

export interface SessionDeps {
  access: ServerAccess
  identity: Pick<Identity, 'applyBoundStore' | 'mayDisconnect'>
  resetBasket(): void
  /**
   * The office's account sign-in. It is blocked if the server has ended the session of a workspace that is still stored
   * here.
   */
  account: { blocked(): boolean; reset(): void }
  watchers(): readonly SessionWatcher[]
  /** Loads the code that works with a shop's data, including the demo's. */
  loadShop(): Promise<{ demoShop(deviceId: string, at: string): State }>
}

export interface Connection {
  token?: string
  apiUrl?: string | undefined
  deviceId?: string | undefined
  /** Set if the server has just signed a member in: then there is no key to send. */
  signedIn?: Principal
}

export function createSession(client: SessionClient, deps: SessionDeps) {
  const { access, identity } = deps

  function stopWatchers(): void {
    for (const watcher of deps.watchers()) watcher.stop?.()
  }
  const { page } = client

  /** Clears everything that the page remembers of the previous workspace. */
  function resetPage(state?: State, operator?: string): void {
    deps.resetBasket()
    enterWorkspace(page, state, operator)
  }

  /** Signs in with the key first, unless the server has just signed a member in. */
  async function fetchWorkspace({ token = '', apiUrl, signedIn }: Connection): Promise<PullAnswer & { state: State }> {
    if (!signedIn) await access.open(token, apiUrl)
    await clearMediaCache()
    const answer = readPull(await client.request('GET', '/api/bootstrap', undefined, { forms: ['recent'] }))
    if (!answer.state) throw failure('login.invalidData')
    return { ...answer, state: answer.state }
  }

  /** Loads the server's workspace and stores it in place of the previous one. */
  async function replaceWorkspace(connection: Connection, previousUrl: string): Promise<Envelope> {
    const answer = await fetchWorkspace(connection)
    const { state, principal = { kind: 'owner' }, catalogVersion, receiptPrefix, etag, shop } = answer
    stopWatchers()
    const next: Envelope = {
      version: 1,
      state,
      outbox: [],
      demo: false,
      deviceId: principal.deviceId || connection.deviceId || client.uid(),
      principal,
      // Needed before the first sync, so that two tills don't use the same receipt numbers.
      ...omitEmpty({ catalogVersion, pullTag: etag, shop, receiptPrefix }),
      lastSync: client.now(),
    }
    // The app keeps its device id when it changes shops: commands that the last shop refused must not be offered to
    // this one.
    const isOtherServer = client.envelope && access.serverUrl() !== previousUrl
    const replaceIfSynced = (latest: Envelope) => {
      assertNothingPending(latest)
      return next
    }
    await client.persist(isOtherServer ? replaceIfSynced : next)
    return next
  }

  /** Connects to a server and opens its workspace. The previous one is replaced, never merged. */
  async function connect(connection: Connection): Promise<void> {
    await loadMissingTexts(getLanguage())
    const previousUrl = access.serverUrl()
    const { state, principal } = await replaceWorkspace(connection, previousUrl).catch((error) => {
      // The previous workspace stays, and its sales must never go to the new server.
      if (client.envelope && access.serverUrl() !== previousUrl) access.configure({ apiUrl: previousUrl })
      throw error
    })
    resetPage(state, principal?.kind === 'staff' ? principal.staffId : undefined)
    identity.applyBoundStore()
    openPage(page, client.homeView())
    client.render()
    // The first answer has only recent rows. The others are loaded while the user can already sell.
    void client.sync(false)
  }

  /** Handles the sign-in form for the owner key. */
  async function login(form: HTMLFormElement): Promise<void> {
    if (deps.account.blocked()) assertNothingPending(client.envelope, 'consoleLogin.otherPending')
    const { apiUrl, token } = formValues(form)
    await connect({ token: String(token ?? '').trim(), ...(apiUrl !== undefined && { apiUrl: String(apiUrl) }) })
    deps.account.reset()
  }

  async function startDemo(): Promise<void> {
    // The demo's data contains texts, which may still be loading on a slow network.
    await loadMissingTexts(getLanguage())
    const { demoShop } = await deps.loadShop()
    // Somebody may have signed in meanwhile.
    if (client.envelope && !client.envelope.demo) throw failure('demo.disconnectFirst')
    const deviceId = client.uid()
    const state = demoShop(deviceId, client.now())
    stopWatchers()
    await client.persist({ version: 1, state, outbox: [], demo: true, deviceId })
    resetPage(state)
    client.render()
    client.toast(t('demo.ready', { pin: DEMO_PIN }))
  }

  /** Removes the workspace from this device, unless `assertRemovable` throws for its latest stored copy. */
  async function removeWorkspace(assertRemovable: (latest: Envelope) => void): Promise<void> {
    stopWatchers()
    await clearMediaCache()
    await client.persist((latest) => {
      assertRemovable(latest)
      return null
    })
    deps.account.reset()
    resetPage()
  }

  /** Throws if there are unsent commands, or refused ones that no backup has. */
  function assertErasable({ demo, outbox, rejected = [] }: Envelope): void {
    if (demo) return
    if (outbox.length) throw failure('logout.syncFirst')
    const count = rejected.filter((row) => !row.exported).length
    if (count) throw failure('logout.rejectedFirst', {}, { count })
  }

  /** Asks before it removes the workspace from this device. */
  async function logout(): Promise<void> {
    if (!identity.mayDisconnect()) throw failure('auth.ownerOnly')
    await saveDrafts(deps.watchers())
    const { envelope } = client
    if (!envelope) return
    const isDemo = envelope.demo === true
    const draftCount = Object.keys(envelope.staffDrafts ?? {}).length
    const hasQueue = !isDemo && envelope.outbox.length > 0
    const body = html`${draftCount > 0 && notice(t('logout.drafts', { count: draftCount }), 'warn')}<p>${t(hasQueue ? 'logout.pending' : 'logout.erase')}</p>`
    const submit = async () => {
      // Another window may have sold something, or signed out, since the question was asked.
      if (client.envelope) {
        await client.persist((latest) => {
          assertErasable(latest)
          return latest
        })
        if (!isDemo) await access.close()
        await removeWorkspace(assertErasable)
      }
      client.closeModal()
      client.render()
    }
    const options = { kind: 'dialog', submit: t('logout.submit'), danger: true, name: 'logout' } as const
    client.showModal(t(isDemo ? 'logout.demoTitle' : 'logout.title'), body, submit, options)
  }

  /** Removes the workspace of an account whose session has ended, so that another one can sign in. @public */
  async function leaveAccount(): Promise<void> {
    await removeWorkspace((latest) => assertNothingPending(latest, 'consoleLogin.otherPending'))
    client.render()
  }

  const actions: ActionTable = {
    'start-demo': async ({ ownerDocument }) => {
      await startDemo()
      focusWorkField(ownerDocument)
    },
    logout,
    'account-other': leaveAccount,
  }
  return { connect, login, startDemo, logout, leaveAccount, actions }
}

export type Session = ReturnType<typeof createSession>
