/*
 * Shows one validated service pool in a sheet and lets staff pass it on as a printed notice, a
 * WhatsApp text or a CSV file, or void it. `openPool` draws buttons that carry the pool's id, and
 * a press comes back through `actions` under the button's action name. The handlers keep no pool
 * between presses: they look it up again with `requirePool`, so they work on the current client
 * state. Voiding goes to the server after a reason is given, while notices and the pool's own CSV
 * are built on the device.
 */
import { findById } from '../../../shared/core/validate.ts'
import { whatsappUrl } from '../../../shared/documents/whatsapp.ts'
import { payrollCsv, poolCsv } from '../../../shared/plugins/team/pool-files.ts'
import type { ServicePool } from '../../../shared/plugins/team/rows.ts'
import { nameOfStore } from '../../../shared/state/store-name.ts'
import type { ActionTable, Client } from '../../client/client.ts'
import { finishSheet } from '../../client/finish-sheet.ts'
import { sendToServer } from '../../client/send-to-server.ts'
import { failure } from '../../device/failure.ts'
import { withParams } from '../../device/transport.ts'
import { formatDate, t } from '../../i18n.ts'
import { download } from '../../shell/files.ts'
import { field } from '../../ui/fields.ts'
import { formText } from '../../ui/forms.ts'
import { classes, html } from '../../ui/html.ts'
import { ghost, textButton } from '../../ui/kit.ts'
import { staffName } from '../../ui/staff-name.ts'
import { formatDuration } from './clock-status.ts'
import { dayMonth, shortPeriod } from './earnings.ts'
import { shareList } from './pool-shares.ts'

/** The sheet of a validated pool, with notices for the team and files for payroll. */

const A4_MM = 210
/**
 * Width handed to `print` for the narrow notice, which also goes without the `is-a4` class.
 */
const ROLL_MM = 80
/**
 * Counted in characters of the typed reason: one of 2 is refused, one of 3 passes.
 */
const MIN_REASON = 3

/**
 * The caller supplies these effects. `print` receives finished markup as a string, and `document`
 * is used for downloads.
 */
export interface ValidatedPoolDeps {
  document: Document
  print(markup: string, widthMm: number): unknown
  openExternal(address: string): void
}

export function createValidatedPoolSheet(client: Client, { document, print, openExternal }: ValidatedPoolDeps) {
  // Accepts undefined because a button's `dataset.id` may be missing. A missing or unknown id ends
  // in an error, so callers can use the result without a check.
  function requirePool(id: string | undefined): ServicePool {
    const pool = findById(client.state.servicePools, id)
    if (!pool) throw failure('error.TEAM_POOL_UNKNOWN')
    return pool
  }

  const introText = (pool: ServicePool) =>
    t('plugin.team.pool.announceIntro', {
      store: nameOfStore(client.state, pool.storeId),
      from: dayMonth(pool.from),
      to: dayMonth(pool.to),
    })
  /** Notices don't name members without a share; the sheet in the office does. */
  const membersWithShare = ({ participants }: ServicePool) => participants.filter(({ total }) => total > 0)

  function openPool(id: string): void {
    // Throws before the modal is opened if the id is unknown.
    const pool = requirePool(id)
    const { validatedBy, at, status, voidReason, participants } = pool
    const validatedText = t('plugin.team.pool.validatedOn', {
      date: formatDate(at),
      name: staffName(client.state, validatedBy),
    })
    // Built for both outcomes, but the body includes it only while the status is `validated`: a
    // voided pool can't be announced from here.
    const shareButtons = html`<h3>${t('plugin.team.pool.announce')}</h3><div class="pool-share">${ghost(t('plugin.team.pool.whatsapp'), 'pool-whatsapp', { id, icon: 'whatsapp' })}${ghost(t('plugin.team.pool.noticeA4'), 'pool-notice-a4', { id, icon: 'print' })}${ghost(t('plugin.team.pool.notice80'), 'pool-notice-80', { id, icon: 'receipt' })}</div>`
    const voidedText = `${t('plugin.team.pool.status.voided')} · ${voidReason}`
    // A voided pool keeps its shares and both downloads, gains the line with the reason, and loses
    // the notices and the void button.
    const body = html`<div class="pool-told stack loose"><p class="pool-amount"><span>${shortPeriod(pool)}</span><b class="amount">${client.money(pool.shared)}</b><small>${validatedText}</small>${status === 'voided' && html`<small>${voidedText}</small>`}</p>
      ${shareList(client, participants, { isEditable: false })}
      ${status === 'validated' && shareButtons}<div class="pool-files">${textButton(t('plugin.team.pool.payroll'), 'pool-payroll', { id, icon: 'download' })}${textButton(t('plugin.team.pool.csv'), 'pool-csv', { id, icon: 'download' })}${status === 'validated' && textButton(t('plugin.team.pool.void'), 'pool-void', { id, danger: true })}</div></div>`
    // There is no submit handler and no footer, because the buttons in the body lead to `actions`
    // instead.
    client.showModal(t('plugin.team.pool.title'), body, null, { footer: false, name: 'pool-told' })
  }

  function noticeMarkup(pool: ServicePool, className = ''): string {
    // The basis decides the middle column: a count of days, or the minutes as a duration.
    const byDays = pool.options.basis === 'days'
    const rows = membersWithShare(pool).map(
      ({ name, minutes, days, total }) =>
        html`<tr><td>${name}</td><td>${byDays ? `${t('plugin.team.pool.days')}: ${days}` : formatDuration(minutes)}</td><td>${client.money(total)}</td></tr>`,
    )
    // The foot shows the pool's shared amount and doesn't add up the rows. `.text` turns the
    // markup into the string that `print` expects.
    return html`<article class="${classes('receipt', 'pool-notice', className)}"><h2>${t('plugin.team.pool.title')}</h2><p>${introText(pool)}</p><table><tbody>${rows}</tbody><tfoot><tr><td colspan="2">${t('common.total')}</td><td>${client.money(pool.shared)}</td></tr></tfoot></table></article>`
      .text
  }

  function poolMessage(pool: ServicePool): string {
    // One line per member, such as `Dewi: ` and the amount. The empty strings in the list below
    // become blank lines around these rows.
    const rows = membersWithShare(pool).map(({ name, total }) => `${name}: ${client.money(total)}`)
    return [introText(pool), '', ...rows, '', `${t('common.total')}: ${client.money(pool.shared)}`].join('\n')
  }

  /** Asks the server, since this device has only the tips of the last days. */
  async function loadPayroll(pool: ServicePool): Promise<string> {
    // Without a shop in the envelope the file is made from the local state. Otherwise the server
    // answers with the finished text, so both paths return the content to download.
    if (!client.envelope?.shop) return payrollCsv(client.state, pool)
    const { id, storeId } = pool
    const answer = await client.request('GET', withParams('/api/reports', { kind: 'pool-payroll', id, storeId }))
    return (answer as { text: string }).text
  }

  // Kind, store and period are all in the name, which keeps the two downloads of one pool apart.
  const fileName = (kind: string, { storeId, from, to }: ServicePool) => `${kind}-${storeId}-${from}-${to}.csv`

  function askVoidPool(id: string): void {
    const pool = requirePool(id)
    async function submit(form: HTMLFormElement): Promise<void> {
      const reason = formText(form, 'reason')
      // Thrown before the request, so a short reason never reaches the server.
      if (reason.length < MIN_REASON) throw failure('plugin.team.pool.reasonRequired')
      // Must be awaited: the sheet is finished with its success message only once the server has
      // accepted the void.
      await sendToServer(client, 'team.pool.void', { id, storeId: pool.storeId, reason })
      finishSheet(client, t('plugin.team.pool.voided'))
    }
    const reason = field('reason', t('plugin.team.pool.voidReason'), '', 'text', { required: true, full: true })
    const options = { kind: 'dialog', danger: true, submit: t('plugin.team.pool.void'), name: 'pool-void' } as const
    client.showModal(`${t('plugin.team.pool.void')} · ${shortPeriod(pool)}`, reason, submit, options)
  }

  // The keys must match the action names given to the buttons in `openPool`. `pool-open` is the
  // way in from elsewhere.
  const actions: ActionTable = {
    'pool-open': ({ dataset }) => openPool(dataset.id ?? ''),
    'pool-void': ({ dataset }) => askVoidPool(dataset.id ?? ''),
    'pool-notice-a4': ({ dataset }) => print(noticeMarkup(requirePool(dataset.id), 'is-a4'), A4_MM),
    'pool-notice-80': ({ dataset }) => print(noticeMarkup(requirePool(dataset.id)), ROLL_MM),
    'pool-whatsapp': ({ dataset }) => openExternal(whatsappUrl(null, poolMessage(requirePool(dataset.id)))),
    'pool-csv': ({ dataset }) => {
      const pool = requirePool(dataset.id)
      download(document, fileName('service-pool', pool), poolCsv(pool))
    },
    'pool-payroll': async ({ dataset }) => {
      // Looked up once before the wait, so the file name and the request describe the same pool
      // even if the state changes meanwhile.
      const pool = requirePool(dataset.id)
      download(document, fileName('payroll', pool), await loadPayroll(pool))
    },
  }
  return { openPool, actions }
}
