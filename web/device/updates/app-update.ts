/*
 * Tracks two kinds of update, a web client that the app downloads and a new Android app that is
 * installed on request, and turns them into banners, settings rows and dialogs. Server answers,
 * `tobrena-update` events and the running build land in shared variables, from which `notice` and
 * `panel` derive their markup at each rendering. Rendering also drives the work: `notice` and
 * `panel` schedule the next check, and `rendered` reports a healthy start and applies a waiting
 * client. Clicks come back through the `data-app-update` names in the markup.
 */
import { isPlainObject } from '../../../shared/core/validate.ts'
import type { Client } from '../../client/client.ts'
import { formatDate, getLanguage, t } from '../../i18n.ts'
import { fieldGroup } from '../../ui/fields.ts'
import { type Content, html, joinFacts, type Markup } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow, statusLine, type Tone } from '../../ui/kit.ts'
import { askApp, type BridgeHost, createBridge } from '../hardware/bridge.ts'
import { createNotes, type NoteStore } from '../notes.ts'
import { compareVersions } from '../version.ts'
import type { BuildInfo } from './build-info.ts'
import { notesIn, type Release, type ReleaseInfo, releasesBetween, selfVersion, updateState } from './update-state.ts'

/**
 * Updates the till without disturbing sales. A new client is applied when nobody works here, or on request. The app
 * reverts it if it doesn't start.
 */

export const SEEN_KEY = 'tobrena-seen-version'
export const CHECK_EVERY_MS = 1_800_000

/**
 * With `win` null there are no facts about an app, so `notice` and `panel` show nothing and
 * `rendered` does nothing.
 */
interface AppUpdateDeps {
  win: (EventTarget & BridgeHost) | null
  page: Document
  storage: NoteStore | undefined
  now(): number
  loadBuild(): Promise<BuildInfo>
}

type UpdateClient = Pick<Client, 'envelope' | 'request' | 'render' | 'showModal' | 'closeModal'>

interface Progress {
  state: string
  progress?: unknown
  error?: unknown
}

/**
 * States whose text needs no values. `downloading` and `failed` carry details, so `progressText`
 * handles them apart.
 */
const STATES = ['starting', 'permission', 'verifying', 'installing', 'confirm', 'success'] as const

/**
 * Returns an empty string for a state without a text. `notice` then goes on to its other banners,
 * and `panel` leaves the line out.
 */
function progressText({ state, progress, error }: Progress): string {
  const knownState = STATES.find((name) => name === state)
  if (knownState) return t(`update.state.${knownState}`)
  if (state === 'failed') return t('update.state.failed', { error: String(error || '—') })
  if (state !== 'downloading') return ''
  // A progress of 0 still counts as known. A missing, negative or infinite one gives the text
  // without a number.
  const percent = typeof progress === 'number' && Number.isFinite(progress) && progress >= 0
  return percent ? t('update.state.downloading', { progress }) : t('update.state.downloadingUnknown')
}

function releaseList(releases: readonly Release[]): Markup {
  const sections = releases.map(({ versionName: version, publishedAt, notes }) => {
    const lines = notesIn(notes, getLanguage())
    const date = publishedAt ? formatDate(publishedAt, { day: 'numeric', month: 'long', year: 'numeric' }) : '—'
    return html`<section><h3>${t('update.releaseOf', { version, date })}</h3>${
      lines.length ? html`<ul>${lines.map((line) => html`<li>${line}</li>`)}</ul>` : html`<p>${t('update.noNotes')}</p>`
    }</section>`
  })
  return html`<div>${sections}</div>`
}

/**
 * Registers listeners on `win` and `page` that it never removes, so a second instance on the same
 * page would react to each click as well.
 */
export function createAppUpdate(client: UpdateClient, deps: AppUpdateDeps) {
  const { win, page, now } = deps
  const notes = createNotes(deps.storage)
  let info: ReleaseInfo | null = null
  // Makes the first check due whatever `now` returns.
  let checkedAt = Number.NEGATIVE_INFINITY
  let isChecking = false
  let hasCheckFailed = false
  let progress: Progress | null = null
  let build: BuildInfo | null = null
  let isLoadingBuild = false
  let hasReportedHealth = false
  /** The version of a downloaded client that isn't applied yet. */
  let stagedVersion: string | null = null
  // The version code that ran before the update, or 0 if there is nothing to announce.
  let updatedFrom = 0

  const facts = () => (win ? selfVersion(win) : null)
  const state = () => updateState(facts(), info, build?.versionName)
  const canShow = () => page.getElementById('modal-root') !== null

  const ask = (name: string, ...args: string[]) => askApp(createBridge(win as BridgeHost), name, ...args)

  // ---------- versions ----------

  /** Reads which client runs here, and notes if it was updated since the last start. */
  async function loadBuild(): Promise<void> {
    // The flag is never reset, so the build is read once per page. Without it, the rendering at
    // the end would lead through `checkLater` back to here, again and again.
    if (isLoadingBuild) return
    isLoadingBuild = true
    build = await deps.loadBuild().catch(() => ({}))
    const { versionCode = 0 } = build ?? {}
    const lastSeen = Number(notes.read(SEEN_KEY)) || 0
    if (versionCode) {
      // With 1440 noted and 1500 running, 1440 is kept for the banner and 1500 is noted. A first
      // start has nothing noted and announces nothing, and a return to 1440 is noted without a
      // banner.
      if (lastSeen && versionCode > lastSeen) updatedFrom = lastSeen
      if (versionCode !== lastSeen) notes.write(SEEN_KEY, String(versionCode))
    }
    client.render()
  }

  /**
   * Asks the server for the latest releases, at most every half hour unless forced. The app then downloads a newer
   * client.
   */
  async function check({ force = false } = {}): Promise<ReleaseInfo | null> {
    // During a running check, even a forced call gets what is known so far instead of sending a
    // second request.
    if (isChecking || (!force && now() - checkedAt < CHECK_EVERY_MS)) return info
    isChecking = true
    // Set before the request, so that a failed check also waits the half hour and renderings while
    // offline don't each send one.
    checkedAt = now()
    const app = facts()
    // A forced check renders in any case, because the settings must stop saying that it is
    // checking. Otherwise an answer with the same JSON as the last one causes no rendering.
    let changed = force
    try {
      const answer = (await client.request('GET', '/api/app/latest')) as ReleaseInfo
      changed ||= JSON.stringify(answer) !== JSON.stringify(info)
      info = answer
      hasCheckFailed = false
      // The running client decides before the app does, as it can be newer than the app around it:
      // with client 1500 in app 1440, bundle 1500 isn't downloaded again. An answer without a
      // bundle gives NaN, which is never greater.
      const running = build?.versionCode || app?.versionCode || 0
      if (app?.bundles && Number(answer?.bundle?.versionCode) > running) ask('bundleCheck')
    } catch {
      // Only the first of several failures in a row renders. `info` keeps the last good answer.
      changed ||= !hasCheckFailed
      hasCheckFailed = true
    } finally {
      isChecking = false
    }
    if (changed) client.render()
    return info
  }

  /** After the current rendering. */
  const checkLater = () => setTimeout(() => Promise.all([check(), loadBuild()]))

  // The newer of the offered client and the offered Android app, as an answer may name just one of
  // them. Null if there is no answer yet or it names neither.
  function latestVersion(): string | null {
    const names = [info?.bundle?.versionName, info?.latest?.versionName].filter((name) => typeof name === 'string')
    return names.sort(compareVersions).at(-1) ?? null
  }

  // ---------- the client ----------

  /** Switches to the downloaded client. */
  function apply(): void {
    // If the app doesn't confirm, `stagedVersion` stays, so the banner remains and the next idle
    // rendering tries again.
    if (ask('bundleApply').ok !== true) return
    stagedVersion = null
    client.render()
  }

  /** Called after each rendering. With `idle`, nobody is working, and a downloaded client is applied. */
  function rendered({ idle = false } = {}): void {
    const app = facts()
    if (!app) return
    // Getting as far as a rendering is what shows the app that this client starts. The flag limits
    // the report to once per page.
    if (!hasReportedHealth) {
      hasReportedHealth = true
      ask('bundleHealthy')
      void loadBuild()
    }
    // `pendingBundle` covers a downloaded client for which this page received no `bundle-ready`
    // event.
    if (idle && (stagedVersion !== null || app.pendingBundle > 0)) apply()
  }

  // ---------- the Android app ----------

  /** Installs the new Android app. */
  function start(): void {
    const { latest } = state()
    // Set before the app is asked, so that it can't overwrite a state that the app reports during
    // the call.
    progress = { state: 'starting' }
    const { sha256, versionCode } = latest ?? {}
    const answer = ask('installUpdate', JSON.stringify({ sha256, versionCode }))
    if (answer.ok === false) progress = { state: 'failed', error: answer.error }
    client.render()
  }

  /** Offers to install the new Android app. */
  function open(): void {
    const { available, latest, releases } = state()
    const app = facts()
    // Checked again on the click, as the offer may have changed since the button was rendered.
    if (!available || !latest || !app || !canShow()) return
    const from = build?.versionName || app.versionName || '—'
    // If no releases are listed, the notes of the latest one stand alone. The hint for the first
    // time is left out where the app installs silently.
    const body = html`<p>${t('update.fromTo', { from, to: latest.versionName })}</p><h3>${t('update.whatsNew')}</h3>${releaseList(releases.length ? releases : [latest])}<p>${t('update.reopen')}</p>${!app.silent && html`<p>${t('update.firstTime')}</p>`}`
    const submit = () => {
      // Further progress appears in the banner and the settings, not in this dialog.
      client.closeModal()
      start()
    }
    const words = { submit: t('update.install'), cancel: t('update.later') }
    client.showModal(t('update.title', { version: latest.versionName }), body, submit, {
      kind: 'dialog',
      name: 'app-update',
      ...words,
    })
  }

  /** Shows what the last update changed. */
  function openUpdated(): void {
    if (!updatedFrom || !canShow()) return
    const { versionCode = 0, versionName = '' } = build ?? {}
    const between = releasesBetween(info?.releases ?? [], updatedFrom, versionCode)
    // If no known release lies between the two versions, the running one is listed by itself, so
    // the dialog isn't empty.
    const list = releaseList(between.length ? between : [{ versionCode, versionName }])
    // Cleared only after the list was made from it. The banner then disappears with the rendering
    // below, and doesn't return at the next start because `loadBuild` has already noted the new
    // version.
    updatedFrom = 0
    client.showModal(t('update.updatedTitle', { version: versionName }), list, null, {
      kind: 'dialog',
      name: 'app-updated',
      footer: false,
      submit: t('update.ok'),
    })
    client.render()
  }

  // ---------- banners and settings ----------

  function banner(code: string, tone: Tone | 'info', icon: IconName, words: string, button?: [string, string]): Markup {
    const action =
      button && html`<button type="button" class="ghost small" data-app-update="${button[0]}">${button[1]}</button>`
    return html`<div class="banner is-${tone}" role="status" data-notice="${code}">${uiIcon(icon)}<span>${words}</span>${action}</div>`
  }

  /** How far an update is, or that there is one. Also checks for a new one. */
  function notice({ demo = client.envelope?.demo === true } = {}): Markup | false {
    if (demo || !facts()) return false
    checkLater()
    const { available, required, latest } = state()
    // The first match wins: an installation under way or failed, then a new Android app, then a
    // downloaded client, and last the news of a finished update.
    const text = progress && progress.state !== 'success' ? progressText(progress) : ''
    if (progress && text) {
      const failed = progress.state === 'failed'
      // Leads back to the dialog rather than straight to the installation, and only while the
      // update is still offered.
      const retry: [string, string] | undefined = failed && available ? ['open', t('update.retry')] : undefined
      return banner(progress.state, failed ? 'error' : 'info', failed ? 'alert' : 'sync', text, retry)
    }
    if (available && latest) {
      const words = t(required ? 'update.required' : 'update.available', { version: latest.versionName })
      const view: [string, string] = ['open', t('update.view')]
      return banner('available', required ? 'error' : 'info', required ? 'alert' : 'sync', words, view)
    }
    if (stagedVersion !== null) {
      return banner('ready', 'info', 'sync', t('update.ready', { version: stagedVersion }), [
        'apply',
        t('update.apply'),
      ])
    }
    // Waits for the release notes that the button shows.
    if (!updatedFrom || (!info && !hasCheckFailed)) return false
    const version = build?.versionName ?? ''
    return banner('updated', 'ok', 'check', t('update.updated', { version }), ['updated', t('update.view')])
  }

  // The title is the client's version. If the app's differs, such as client 1.1500 in app 1.1440,
  // the subtitle names the app's version, otherwise its version code.
  function versionRow(app: NonNullable<ReturnType<typeof facts>>): Markup {
    const { versionName, revision, builtAt } = build ?? {}
    const details = [
      versionName && versionName !== app.versionName
        ? t('update.panel.apk', { version: app.versionName })
        : t('update.panel.build', { code: app.versionCode || '—' }),
      revision && t('update.panel.commit', { revision: revision.slice(0, 7) }),
      builtAt && t('update.panel.builtAt', { date: formatDate(builtAt) }),
    ]
    const title = t('update.panel.version', { version: versionName || app.versionName || '—' })
    return listRow({ title, subtitle: joinFacts(details) })
  }

  function latestRow(app: NonNullable<ReturnType<typeof facts>>): Markup {
    const version = latestVersion()
    // Without a version to compare, the title tells a failed check from one that has brought
    // nothing yet.
    if (!version) return listRow({ title: t(hasCheckFailed ? 'update.panel.unknown' : 'update.panel.checking') })
    const isBehind = compareVersions(build?.versionName || app.versionName, version) < 0
    const trailing = isBehind
      ? statusLine(t('update.panel.behind'), 'warn')
      : statusLine(t('update.panel.upToDate'), 'ok')
    return listRow({ title: t('update.panel.latest', { version }), trailing })
  }

  function panel(): Content {
    const app = facts()
    if (!app) return null
    checkLater()
    // `name` must be a key of `buttons` below, or a tap does nothing.
    const row = (name: string, title: string, subtitle?: string) =>
      listRow({ title, subtitle, chevron: false, tap: { 'data-app-update': name } })
    const rows = [
      versionRow(app),
      latestRow(app),
      state().available && row('open', t('update.install')),
      stagedVersion !== null && row('apply', t('update.ready', { version: stagedVersion }), t('update.apply')),
      row('check', t(isChecking ? 'update.panel.checking' : 'update.panel.check')),
    ]
    // Unlike the banner, this line also reports `success`.
    const text = progress ? progressText(progress) : ''
    return html`<div>${fieldGroup(t('update.panel.title'), listGroup(rows))}${text && html`<p role="status">${text}</p>`}</div>`
  }

  // Names that start with `bundle-` concern the web client, and the others the installation of the
  // Android app. An event without a state gets an empty name, which has no text and so takes the
  // progress off the screen.
  win?.addEventListener('tobrena-update', (event) => {
    const { detail } = event as CustomEvent<unknown>
    if (!isPlainObject(detail)) return
    const name = String(detail.state ?? '')
    if (name === 'bundle-ready') stagedVersion = String(detail.versionName ?? '')
    // The app reverted the new client or will retry, which doesn't concern cashiers.
    else if (name.startsWith('bundle-')) return
    else progress = { ...detail, state: name }
    client.render()
  })

  const buttons: Readonly<Record<string, () => unknown>> = {
    open,
    apply,
    updated: openUpdated,
    // `check` sets `isChecking` before it first waits, so the rendering in between already shows
    // that a check is running.
    async check() {
      const answer = check({ force: true })
      client.render()
      await answer
    },
  }
  // One listener on the page serves the buttons of every later rendering too. `closest` also finds
  // the button if the click hit an element inside it.
  page.addEventListener('click', (event) => {
    const button = (event.target as Partial<Element> | null)?.closest?.<HTMLElement>('[data-app-update]')
    if (!button) return
    event.preventDefault()
    void buttons[button.dataset.appUpdate ?? '']?.()
  })

  return { check, notice, panel, open, start, apply, rendered, latestVersion, state }
}
