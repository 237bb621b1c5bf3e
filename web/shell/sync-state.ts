/*
 * Turns one `SyncState` into a header button and a status line, without storing anything. Text,
 * colour and icon are chosen by separate functions, each with its own order of precedence, so a
 * new flag has to be placed in each of them and in `syncStatusLine`.
 */
import { t } from '../i18n.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { statusLine } from '../ui/kit.ts'

/** Describes the connection in text, colour and icon. */
export interface SyncState {
  demo: boolean
  offline: boolean
  /** The number of unsent commands. */
  pending: number
  /** The result isn't known yet. */
  running: boolean
  failed: boolean
  /** The browser hasn't stored the page for offline use. */
  notKept: boolean
}

const MAX_SHOWN_COUNT = 99

/**
 * The first match wins, so a running sync hides the pending count, and pending commands hide a
 * failure. The colour still shows that failure: 3 pending with `failed` gives the pending text in
 * `is-error`.
 */
function buttonText({ demo, offline, pending, running, failed, notKept }: SyncState): string {
  if (demo) return t('shell.demoLocal')
  if (offline) return pending ? t('shell.offlinePending', { count: pending }) : t('shell.offline')
  if (running) return t('shell.syncing')
  if (pending) return t('shell.pending', { count: pending })
  if (failed) return t('shell.check')
  return notKept ? t('shell.notKept') : t('shell.synced')
}

/**
 * `running` plays no part here: a sync with nothing pending stays `is-ok`, and the button adds
 * `is-syncing` separately.
 */
function buttonKind({ demo, offline, pending, failed, notKept }: SyncState): string {
  if (demo || !(failed || pending || offline || notKept)) return 'is-ok'
  if (offline) return 'is-off'
  return failed ? 'is-error' : 'is-warn'
}

function buttonIcon({ demo, offline, pending, running, failed, notKept }: SyncState): IconName {
  if (offline) return 'cloud-off'
  // A page that isn't kept raises the alert only once the sync has ended, but a failure raises it
  // even during one. Pending commands suppress both and show the sync icon.
  if (!demo && !pending && (failed || (notKept && !running))) return 'cloud-alert'
  if (running || pending) return 'cloud-sync'
  return demo ? 'cloud' : 'cloud-done'
}

export function syncStatusButton(state: SyncState): Markup {
  const { demo, offline, pending, running } = state
  const text = buttonText(state)
  const kind = classes(buttonKind(state), offline && 'offline-pill', running && 'is-syncing')
  // The attribute carries the exact number, while the badge is capped: 120 pending gives
  // `data-offline="120"` and a badge of 99+.
  const marks = html`${demo && html`data-demo-sync`} ${offline && html`data-offline="${pending}"`}`
  const count =
    pending > 0 &&
    !demo &&
    html`<span class="sync-count" aria-hidden="true">${pending > MAX_SHOWN_COUNT ? '99+' : pending}</span>`
  return html`<button type="button" class="sync-status icon-button ${kind}" data-action="sync-status" title="${text}" ${marks}>${uiIcon(buttonIcon(state))}<span class="sync-label">${text}</span>${count}</button>`
}

/**
 * Unlike in the button, a failure comes before pending commands, and those come before a running
 * sync. With 3 pending and `failed`, this line reports the error.
 */
export function syncStatusLine({ demo, offline, pending, running, failed, notKept }: SyncState): Markup {
  const line = (text: string, kind: 'ok' | 'off' | 'error' | 'warn') => statusLine(text, kind, 'online-offline')
  if (demo) return line(t('shell.demoSpace'), 'ok')
  if (offline) return line(pending ? t('shell.offlinePending', { count: pending }) : t('shell.offlineSaved'), 'off')
  if (failed) return line(t('shell.syncCheck'), 'error')
  if (pending) return line(t('shell.pending', { count: pending }), 'warn')
  if (running) return line(t('shell.syncing'), 'ok')
  return notKept ? line(t('shell.notKept'), 'warn') : line(t('shell.onlineSaved'), 'ok')
}
