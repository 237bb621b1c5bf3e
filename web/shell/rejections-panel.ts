/*
 * Draws the section that lists refused commands. Each draw picks a source, either the server's
 * list or the rows in the envelope, and brings both into the same row shape, so that the drawing
 * below doesn't depend on the source. Server rows arrive later: until then the panel shows that it
 * is loading, and it is drawn again once they are there.
 */
import type { RefusalRow } from '../../shared/wire/refusal-row.ts'
import type { Client } from '../client/client.ts'
import { refusalError } from '../client/error-text.ts'
import { createRejectionList, localRow } from '../device/refused/refusal-list.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow, statusLine } from '../ui/kit.ts'
import { tag } from '../ui/states.ts'
import { commandLabel } from './refused-row.ts'

type PanelClient = Pick<Client, 'envelope' | 'page' | 'request' | 'render' | 'errorText' | 'money'>

/** Lists refused commands: for owners those of all tills, on other devices their own. */
export function createRejectionsPanel(client: PanelClient, online: () => boolean) {
  // Created once for each panel and not at each draw, because it keeps the answer between draws.
  // Inside `rejectionsPanel` it would start over at each render.
  const rejectionList = createRejectionList(client)

  // Acceptance takes precedence over settled money. A row with neither is pending.
  const stateTag = ({ accepted, settled }: RefusalRow): Markup => {
    if (accepted) return tag(t('syncStatus.consoleAccepted'))
    return settled ? tag(t(`money.${settled}`)) : tag(t('syncStatus.consolePending'), 'orange')
  }

  /** Third-party servers may leave out a number or an amount that there isn't. */
  function refusalRow(row: RefusalRow): Markup {
    // An amount of 0 is shown as money, and only a missing one as a dash. Cash of 0 or none gets
    // no line of its own.
    const { commandId, type, code, message, status, number, amount, cash } = row
    const refusal = refusalError(message, { code, status })
    // A missing device name means this device, but an empty one is shown as a dash, since `??`
    // lets an empty string through.
    const device = (row.deviceName ?? t('nav.device')) || '—'
    return listRow({
      className: 'refusal-row',
      title: `${number ? `#${number} · ` : ''}${commandLabel(type)}`,
      subtitle: html`<span class="refusal-reason">${client.errorText(refusal)}</span><br>${formatDate(row.at || row.rejectedAt)} · ${device}`,
      trailing: html`<span class="amount">${amount == null ? '—' : client.money(amount)}</span>${
        !!cash && html`<small>${t('syncStatus.consoleCash', { amount: client.money(cash) })}</small>`
      }${stateTag(row)}`,
      attrs: { 'data-refusal': commandId, 'data-code': code },
    })
  }

  // Null rows mean that nothing has been read yet, and an empty list that there are no refusals.
  // If a read fails while rows are there, the error is shown above them instead of replacing them.
  function body(rows: readonly RefusalRow[] | null, error: string): Markup {
    const failed = error && statusLine(t('syncStatus.consoleFailed', { error }), 'error')
    if (rows?.length) return html`${failed}${listGroup(rows.map(refusalRow), 'refusal-list')}`
    if (failed) return failed
    if (rows) return html`<p class="muted">${t('syncStatus.consoleEmpty')}</p>`
    return html`<p class="muted">${t('syncStatus.consoleLoading')}</p>`
  }

  return function rejectionsPanel(): Markup {
    // The defaults cover a missing envelope, which gives an empty local list.
    const { demo, principal, rejected = [], deviceId } = client.envelope ?? {}
    // An owner who is offline sees the refusals of this device instead, and the help text changes
    // with the list.
    const isServerList = !demo && principal?.kind === 'owner' && online()
    const { rows, error } = isServerList
      ? rejectionList(`/api/rejections?storeId=${encodeURIComponent(client.page.activeStore)}`)
      : { rows: demo ? [] : rejected.map((row) => localRow(row, deviceId)), error: '' }
    const help = t(isServerList ? 'syncStatus.consoleHelp' : 'syncStatus.consoleLocal')
    return html`<section class="rejections-panel" data-rejections="${isServerList ? 'server' : 'local'}"><h3>${t('syncStatus.consoleTitle')}</h3><p class="muted">${help}</p>${body(rows, error)}</section>`
  }
}
