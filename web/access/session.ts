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
import { getLanguage, t, textsComing } from '../i18n.ts'
import { formValues } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { focusWorkField } from '../ui/page-focus.ts'
import { notice } from '../ui/states.ts'
import type { ServerAccess } from './server-access.ts'
import { type SessionWatcher, saveDrafts } from './watchers.ts'

/** A device holds one workspace at a time: how it opens, and how it ends. */

type SessionClient = Pick<
  Client,
  'envelope' | 'page' | 'request' | 'persist' | 'sync' | 'homeView' | 'uid' | 'now' | OpensSheets
>

export interface SessionDeps {
  access: ServerAccess
  identity: Pick<Identity, 'applyBoundStore' | 'mayDisconnect'>
  resetBasket(): void
  /** The office's account sign-in, which the server may have ended over a workspace that is still here. */
  account: { blocked(): boolean; reset(): void }
  watchers(): readonly SessionWatcher[]
  /** Whatever works with a shop's data, the demo's too. */
  loadShop(): Promise<{ demoShop(deviceId: string, at: string): State }>
}

export interface Connection {
  token?: string
  apiUrl?: string | undefined
  deviceId?: string | undefined
  /** A member whom the server has just signed in: there is no key to send. */
  signedIn?: Principal
}

export function createSession(client: SessionClient, deps: SessionDeps) {
  const { access, identity } = deps

  function stop(): void {
    for (const watcher of deps.watchers()) watcher.stop?.()
  }
  const { page } = client

  /** Nothing of the last workspace stays on the page. */
  function enter(state?: State, operator?: string): void {
    deps.resetBasket()
    enterWorkspace(page, state, operator)
  }

  async function fetchWorkspace({ token = '', apiUrl, signedIn }: Connection): Promise<PullAnswer & { state: State }> {
    if (!signedIn) await access.open(token, apiUrl)
    await clearMediaCache()
    const answer = readPull(await client.request('GET', '/api/bootstrap', undefined, { forms: ['recent'] }))
    if (!answer.state) throw failure('login.invalidData')
    return { ...answer, state: answer.state }
  }

  /** The workspace that the server gives, stored in the place of the last one. */
  async function replaceWorkspace(connection: Connection, home: string): Promise<Envelope> {
    const answer = await fetchWorkspace(connection)
    const { state, principal = { kind: 'owner' }, catalogVersion, receiptPrefix, etag, shop } = answer
    stop()
    const next: Envelope = {
      version: 1,
      state,
      outbox: [],
      demo: false,
      deviceId: principal.deviceId || connection.deviceId || client.uid(),
      principal,
      // A till that sells before its first sync must not number its receipts as another does.
      ...omitEmpty({ catalogVersion, pullTag: etag, shop, receiptPrefix }),
      lastSync: client.now(),
    }
    // The app keeps its device id from shop to shop: work that the last shop refused must not be offered to this one.
    const elsewhere = client.envelope && access.current() !== home
    const replaced = (latest: Envelope) => {
      assertNothingPending(latest)
      return next
    }
    await client.persist(elsewhere ? replaced : next)
    return next
  }

  /** Replaces the workspace with the one the server gives; another server or key means other data, never merged. */
  async function connect(connection: Connection): Promise<void> {
    await textsComing(getLanguage())
    const home = access.current()
    const { state, principal } = await replaceWorkspace(connection, home).catch((error) => {
      // The workspace that stays belongs to its own server: its sales must never go to this one.
      if (client.envelope && access.current() !== home) access.configure({ apiUrl: home })
      throw error
    })
    enter(state, principal?.kind === 'staff' ? principal.staffId : undefined)
    identity.applyBoundStore()
    openPage(page, client.homeView())
    client.render()
    // The first answer has the recent rows only: the others come while somebody begins to sell.
    void client.sync(false)
  }

  /** The sign-in form with the workspace's own key. */
  async function login(form: HTMLFormElement): Promise<void> {
    if (deps.account.blocked()) assertNothingPending(client.envelope, 'consoleLogin.otherPending')
    const { apiUrl, token } = formValues(form)
    await connect({ token: String(token ?? '').trim(), ...(apiUrl !== undefined && { apiUrl: String(apiUrl) }) })
    deps.account.reset()
  }

  async function startDemo(): Promise<void> {
    // The texts name the demo's shop. On a slow network they may come after the first page.
    await textsComing(getLanguage())
    const { demoShop } = await deps.loadShop()
    // Somebody may have signed in meanwhile.
    if (client.envelope && !client.envelope.demo) throw failure('demo.disconnectFirst')
    const deviceId = client.uid()
    const state = demoShop(deviceId, client.now())
    stop()
    await client.persist({ version: 1, state, outbox: [], demo: true, deviceId })
    enter(state)
    client.render()
    client.toast(t('demo.ready', { pin: DEMO_PIN }))
  }

  /** Takes the workspace off this device, unless `refuse` objects to the latest copy; the sign-in screen follows. */
  async function forget(refuse: (latest: Envelope) => void): Promise<void> {
    stop()
    await clearMediaCache()
    await client.persist((latest) => {
      refuse(latest)
      return null
    })
    deps.account.reset()
    enter()
  }

  function assertErasable({ demo, outbox, rejected = [] }: Envelope): void {
    if (demo) return
    if (outbox.length) throw failure('logout.syncFirst')
    const count = rejected.filter((row) => !row.exported).length
    if (count) throw failure('logout.rejectedFirst', {}, { count })
  }

  async function logout(): Promise<void> {
    if (!identity.mayDisconnect()) throw failure('auth.ownerOnly')
    await saveDrafts(deps.watchers())
    const { envelope } = client
    if (!envelope) return
    const demo = envelope.demo === true
    const drafts = Object.keys(envelope.staffDrafts ?? {}).length
    const waiting = !demo && envelope.outbox.length > 0
    const body = html`${drafts > 0 && notice(t('logout.drafts', { count: drafts }), 'warn')}<p>${t(waiting ? 'logout.pending' : 'logout.erase')}</p>`
    const submit = async () => {
      // Another window may have sold something, or signed out, since the question was asked.
      if (client.envelope) {
        await client.persist((latest) => {
          assertErasable(latest)
          return latest
        })
        if (!demo) await access.close()
        await forget(assertErasable)
      }
      client.closeModal()
      client.render()
    }
    const options = { kind: 'dialog', submit: t('logout.submit'), danger: true, name: 'logout' } as const
    client.showModal(t(demo ? 'logout.demoTitle' : 'logout.title'), body, submit, options)
  }

  /** From an account that the server signed out to another one. @public */
  async function leaveAccount(): Promise<void> {
    await forget((latest) => assertNothingPending(latest, 'consoleLogin.otherPending'))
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
