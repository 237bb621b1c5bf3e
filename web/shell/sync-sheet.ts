/*
 * Builds the sync sheet from the client's current envelope and page state, and returns the actions
 * that open it, start a sync and clear the list of lost commands. `syncStatus` does every draw:
 * `sheetContent` joins the notice, figures, refused, missing and waiting rows, and `showModal`
 * puts the result on screen. It runs when the sheet opens, after a sync if the content differs,
 * and whenever the refused-command sender calls back. No copy of the data is kept between draws,
 * so an action changes the envelope first and draws afterwards.
 */
import { sum } from '../../shared/core/money.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Envelope, RejectedRow } from '../device/envelope.ts'
import { missingRows, withoutGone } from '../device/sync/put-back.ts'
import { pendingCount } from '../device/sync/sync.ts'
import { createWaitReasons } from '../device/wait-reasons.ts'
import { t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary, stat } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { commandLabel, conflictRows, createRefusedRow, timeText, waitText } from './refused-row.ts'
import { createRefusedSender, type SenderClient, type SenderDeps } from './send-refused.ts'

/** Shows what is saved and sent, and how to resolve refused commands. */

const SHOWN_COMMANDS = 10
const SHOWN_MISSING = 200
/**
 * With a 16px initial font size, 43.6875em is 699px, so a page 700px wide no longer matches.
 */
const PHONE = '(max-width: 43.6875em)'

type SyncClient = SenderClient & Pick<Client, 'errorText'>

interface SyncSheetDeps extends SenderDeps {
  page: Document
}

/**
 * A row with a sale or a part counts until it has a resolution. Both sorts below turn such flags
 * into 0 or 1, and rows with equal flags keep their order.
 */
const hasUnsettledMoney = ({ sale, part, resolution }: RejectedRow) => Boolean(sale ?? part) && !resolution

export function createSyncSheet(client: SyncClient, { page, ...deps }: SyncSheetDeps) {
  const rejectedRow = createRefusedRow(client)

  function rejectedSection(): Markup | false {
    const { rejected = [], demo } = client.envelope ?? {}
    if (demo || !rejected.length) return false
    const title = t('syncStatus.rejectedTitle', { count: rejected.length })
    // Money first, because the drawer is counted tonight.
    const rows = [...rejected].sort((a, b) => Number(hasUnsettledMoney(b)) - Number(hasUnsettledMoney(a)))
    return html`<section class="refusals stack" aria-label="${title}"><h3>${title}</h3><p class="muted">${t('syncStatus.rejectedHelp')}</p>${rows.map(rejectedRow)}</section>`
  }

  /** Commands that the server lost when it was restored from a backup. Money first here, too. */
  function missingSection(): Markup | false {
    const { envelope, state, money } = client
    const missing = missingRows(envelope, client.now())
    if (!missing.length) return false
    const title = t('sync.missingCount', { count: missing.length })
    // The date comes from the first row before sorting, and the amount covers every missing row,
    // even those beyond the 200 that are listed.
    const facts = { date: timeText(missing[0]?.at), amount: money(sum(missing, ({ total }) => total)) }
    // A missing total and a total of zero both sort last: totals of 0, 500 and none become 500, 0
    // and none. `toSorted` leaves `missing` in its own order.
    const rows = missing.toSorted((a, b) => Number(!a.total) - Number(!b.total))
    const listRows = rows.slice(0, SHOWN_MISSING).map(({ type, number, customer, at, actor, total }) =>
      listRow({
        title: [commandLabel(type), number && `#${number}`, customer].filter(Boolean).join(' · '),
        subtitle: `${timeText(at)} · ${staffName(state, actor)}`,
        ...(total && { trailing: money(total) }),
      }),
    )
    return html`<section class="refusals stack" aria-label="${title}"><h3>${title}</h3><p class="muted">${t('syncStatus.missingHelp', facts)}</p>${listGroup(listRows)}${ghost(t('syncStatus.missingSeen'), 'sync-missing-seen')}</section>`
  }

  /** Clears the list of these commands, since the user has seen it. */
  async function confirmMissing(): Promise<void> {
    // The ids are collected before the write, and the change is then applied to the latest
    // envelope. Whatever else was stored in the meantime is therefore kept.
    const ids = new Set(missingRows(client.envelope, client.now()).map(({ id }) => id))
    await client.persist((latest) => withoutGone(latest, ids))
    await syncAndShow()
  }

  // Finds the sheet through the `data-sync-sheet` marker that `sheetContent` writes. It gives
  // undefined when the modal is closed or shows something else, so both the open check and the
  // scroll position depend on that marker.
  const sheetBody = () => page.querySelector('#modal-root [data-sync-sheet]')?.closest('.modal-body')

  function sheetContent(envelope: Envelope): Markup {
    const { demo = false, outbox, conflicts = [], lastSync } = envelope
    const { lastError, signedOut, notKept } = client.page
    const text = demo ? t('syncStatus.demo') : lastError || t('syncStatus.saved')
    // A device signs in again with an enrolment code; any other principal, or none, gets the
    // reconnect action.
    const signIn =
      envelope.principal?.kind === 'device'
        ? primary(t('enrollCode.enter'), 'enroll-code-entry')
        : primary(t('reconnect.title'), 'reconnect')
    const next = signedOut ? signIn : primary(t('syncStatus.now'), 'sync')
    const waitReasonOf = createWaitReasons(envelope, client.now())
    // Only the end of the outbox is listed: with 14 commands, the rows are numbers 5 to 14. The
    // pending figure is worked out from the whole outbox.
    const waiting = (demo ? [] : outbox.slice(-SHOWN_COMMANDS)).map((command) => {
      const subtitle = [timeText(command.at), waitText(waitReasonOf(command))].filter(Boolean).join(' · ')
      return listRow({ title: commandLabel(command.type), subtitle, attrs: { 'data-command': command.id } })
    })
    const rows = [...conflictRows(client, conflicts), ...waiting]
    const figures = [
      stat(t('syncStatus.pending'), pendingCount(outbox)),
      stat(t('settings.sync.last'), timeText(lastSync)),
    ]
    return html`<div data-sync-sheet>${notice(text, lastError && !demo ? 'warn' : 'ok')}</div>
      ${notKept && !demo && notice(t('syncStatus.notKept'), 'warn')}
      ${!demo && html`<div class="stats sync-figures">${figures}</div>`}
      ${rejectedSection()}${!demo && missingSection()}
      ${rows.length > 0 && listGroup(rows, 'sync-waiting')}
      <div class="sync-actions">${!demo && next}${ghost(t('settings.sync.export'), 'export-backup')}</div>`
  }

  /** Opens the sheet. Redraws it after each sync, at the same scroll position. */
  function syncStatus(): void {
    if (!client.envelope) return
    const content = sheetContent(client.envelope)
    // Redraws only if something changed, so that no button moves under a finger.
    const onSync = () => client.envelope && sheetContent(client.envelope).text !== content.text && syncStatus()
    // Has to be read before `showModal` replaces the content. The body is looked up again
    // afterwards, because the old element may be gone. On a first opening there is no body, and
    // the position is 0.
    const scrollTop = sheetBody()?.scrollTop ?? 0
    client.showModal(t('syncStatus.title'), content, null, { footer: false, onSync })
    const body = sheetBody()
    if (body) body.scrollTop = scrollTop
  }

  /** Shows the result only if the sheet is still open. */
  async function syncAndShow(): Promise<void> {
    // The user may close the sheet or open another one during this wait. Drawing without the check
    // below would bring the sheet back over whatever is shown by then.
    await client.sync(true)
    if (sheetBody()) syncStatus()
  }

  /** On a phone, this button also replaces the one for syncing. */
  async function openAndSync(): Promise<void> {
    // The sheet opens before the sync starts, so the user sees the current state while waiting. On
    // a wider screen, in the demo or without a network, it stops there.
    syncStatus()
    const phone = page.defaultView?.matchMedia(PHONE).matches
    if (phone && !client.envelope?.demo && !client.networkDown()) await syncAndShow()
  }

  // The sender gets both callbacks: `show` only redraws, while `syncAndShow` sends first. Its
  // actions are spread last into the table below, so one with the same name would replace an entry
  // here.
  const sender = createRefusedSender(client, deps, { show: syncStatus, syncAndShow })
  const actions: ActionTable = {
    sync: syncAndShow,
    'sync-status': openAndSync,
    'sync-missing-seen': confirmMissing,
    ...sender.actions,
  }
  return { syncStatus, rejectedSection, rejectedRow, resignRejected: sender.resignRejected, actions }
}
