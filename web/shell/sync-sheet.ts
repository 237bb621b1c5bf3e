import { approvalNeeds } from '../../shared/access/approval-needs.ts'
import { storeView } from '../../shared/access/decision.ts'
import { sum } from '../../shared/core/money.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import type { ActionTable, Client, StaffGrant } from '../app/client.ts'
import { refusalError } from '../app/error-text.ts'
import { news } from '../app/news.ts'
import { isSettled, type RejectedRow } from '../device/envelope.ts'
import { approvalFor } from '../device/pin-crypto.ts'
import { resolveMoney } from '../device/refused-money.ts'
import { APPROVAL_CODES, canSignAgain, RESIGN_CODES } from '../device/sign-again.ts'
import { pendingCount, type SyncEngine } from '../device/sync.ts'
import { formatDate, formatNumber, t, tIf } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { isOpen } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary, stat, statusLine } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { moneyBox } from './money-box.ts'

/** Whether this device's work is safe and sent, and what can be done about the commands that the server refused. */

const SHOWN_COMMANDS = 10
const PHONE = '(max-width: 43.6875em)'

type SyncClient = Pick<
  Client,
  | 'envelope'
  | 'state'
  | 'page'
  | 'persist'
  | 'sync'
  | 'showModal'
  | 'closeModal'
  | 'errorText'
  | 'networkDown'
  | 'money'
  | 'actor'
  | 'now'
>

export interface SyncSheetDeps {
  page: Document
  syncer: Pick<SyncEngine, 'requeue' | 'keep'>
  /** A grant of that member: from the server, or the one kept on this device. */
  verifyStaffPin(staffId: string, pin: string): Promise<StaffGrant | null>
  /** A manager's PIN for what that member did. */
  askApproval(needs: unknown, author: string): Promise<Approval>
}

export const commandLabel = (type: string): string => tIf(`syncStatus.type.${type}`) ?? type

const time = (instant: string | null | undefined) => (instant ? formatDate(instant) : '—')

export function createSyncSheet(client: SyncClient, { page, syncer, verifyStaffPin, askApproval }: SyncSheetDeps) {
  const refusal = (id: string | undefined) => client.envelope?.rejected?.find((row) => row.id === id)
  const authorOf = ({ command }: RejectedRow) => findById(client.state.staff, command.actor)

  function refusalText({ code, status, message }: RejectedRow): string {
    return client.errorText(refusalError(message, { code, status, detail: message }))
  }

  function rejectedRow(row: RejectedRow): Markup {
    const { id, code, command, sale, kept, at } = row
    const lines = Array.isArray(command.data.lines) ? (command.data.lines as Array<{ quantity?: number }>) : []
    const units = sum(lines, (line) => Number(line.quantity) || 0)
    const facts = [
      command.data.number !== undefined && `#${command.data.number}`,
      units !== 0 && t('common.items', { count: formatNumber(units) }),
      sale && client.money(sale.total),
    ].filter(Boolean)
    const author = authorOf(row)
    const trail = [time(command.at ?? at), author?.name ?? command.actor, code].filter(Boolean).join(' · ')
    const methodName = (method: string) => findById(client.state.paymentMethods, method)?.name ?? method
    const reason = refusalText(row)
    const help = () => {
      if (canSignAgain(client.state, row)) return primary(t('syncStatus.resign'), 'sync-resign', id)
      // A manager may say no: then it is kept, as any other.
      const approve = APPROVAL_CODES.includes(code) && primary(t('approval.approve'), 'sync-approve', id)
      return html`${approve}${!kept && ghost(t('syncStatus.keep'), 'sync-keep', { id })}`
    }
    return html`<article class="refusal" data-rejected="${id}" data-code="${code}">
      <div class="refusal-head"><p><b>${commandLabel(command.type)}</b>${facts.map((fact) => ` · ${fact}`)} ${kept && tag(t('syncStatus.kept'), 'orange')}</p><p class="muted">${trail}</p></div>
      ${reason && html`<p>${reason}</p>`}
      ${moneyBox(row, { money: client.money, methodName, time })}
      <div class="refusal-actions">${help()}${ghost(t('syncStatus.retry'), 'sync-retry', { id })}</div>
    </article>`
  }

  function rejectedSection(): Markup | false {
    const { rejected = [], demo } = client.envelope ?? {}
    if (demo || !rejected.length) return false
    const title = t('syncStatus.rejectedTitle', { count: rejected.length })
    return html`<section class="refusals" aria-label="${title}"><h3>${title}</h3><p class="muted">${t('syncStatus.rejectedHelp')}</p>${rejected.map(rejectedRow)}</section>`
  }

  const sheetBody = () => page.querySelector('#modal-root [data-sync-sheet]')?.closest('.modal-body')

  /** Drawn again after each answer: whoever reads stays where they were. */
  function syncStatus(): void {
    const { envelope } = client
    if (!envelope) return
    const { demo = false, outbox, conflicts = [], lastSync } = envelope
    const { lastError } = client.page
    const text = demo ? t('syncStatus.demo') : lastError || t('syncStatus.saved')
    const clashes = conflicts.map(({ error, code, detail }) =>
      listRow({ title: statusLine(client.errorText(refusalError(error, { code, detail })), 'error') }),
    )
    const waiting = (demo ? [] : outbox.slice(-SHOWN_COMMANDS)).map(({ id, type, at }) =>
      listRow({ title: commandLabel(type), subtitle: time(at), attrs: { 'data-command': id } }),
    )
    const rows = [...clashes, ...waiting]
    const figures = [stat(t('syncStatus.pending'), pendingCount(outbox)), stat(t('settings.sync.last'), time(lastSync))]
    const read = sheetBody()?.scrollTop ?? 0
    client.showModal(
      t('syncStatus.title'),
      html`<div data-sync-sheet>${notice(text, lastError && !demo ? 'warn' : 'ok')}</div>
        ${!demo && html`<div class="stats sync-figures">${figures}</div>`}
        ${rejectedSection()}
        ${rows.length > 0 && listGroup(rows, 'sync-waiting')}
        <div class="sync-actions">${!demo && primary(t('syncStatus.now'), 'sync')}${ghost(t('settings.sync.export'), 'export-backup')}</div>`,
      null,
      { footer: false },
    )
    const body = sheetBody()
    if (body) body.scrollTop = read
  }

  /** The sheet shows what came of it, unless its reader has gone on to something else. */
  async function syncAndShow(): Promise<void> {
    await client.sync(true)
    if (sheetBody()) syncStatus()
  }

  /** On a phone the button does the work too. */
  async function openAndSync(): Promise<void> {
    syncStatus()
    const phone = page.defaultView?.matchMedia(PHONE).matches
    if (phone && !client.envelope?.demo && !client.networkDown()) await syncAndShow()
  }

  /** It follows what the shop went on with, so the till asks for that first. */
  async function sendAgain(ids: readonly string[], patch: Partial<ClientCommand> = {}): Promise<void> {
    await news(client)
    for (const id of ids) await syncer.requeue(id, patch)
    syncStatus()
    await syncAndShow()
  }

  /** Rights that change refuse all that a member did offline: one PIN sends it again, in its order. */
  function resignRejected(id: string): void {
    const row = refusal(id)
    const author = row && authorOf(row)
    if (!author) return
    client.showModal(
      t('syncStatus.resignTitle'),
      html`${notice(t('syncStatus.resignHelp', { name: author.name }))}${field('pin', t('pin.pin'), '', 'password', { required: true, inputmode: 'numeric', autocomplete: 'off' })}`,
      async (form) => {
        const pin = form.elements.namedItem('pin') as HTMLInputElement
        try {
          const grant = await verifyStaffPin(author.id, pin.value)
          if (!isOpen(form)) return
          if (!grant?.grant || grant.expiresAt <= Date.parse(client.now())) throw new Error(t('pin.renewOnline'))
          const isUnsigned = (other: RejectedRow) =>
            other.command.actor === author.id && RESIGN_CODES.includes(other.code) && !isSettled(other)
          const unsigned = (client.envelope?.rejected ?? []).filter((other) => other.id === id || isUnsigned(other))
          const ids = unsigned.map((other) => other.id)
          await sendAgain(ids, { grant: grant.grant })
        } catch (error) {
          pin.value = ''
          throw error
        }
      },
      { submit: t('syncStatus.resign'), autofocus: '[name="pin"]' },
    )
  }

  /** What it needs is measured again: the ceilings may have changed too. */
  async function approveRejected(id: string): Promise<void> {
    const row = refusal(id)
    if (!row || !client.envelope) return
    const { command } = row
    const state = storeView(client.state, client.page.activeStore)
    const role = findById(state.staff, command.actor)?.role ?? ''
    const catalog = client.envelope.catalogSnapshots?.[command.catalogVersion ?? ''] ?? null
    const needs = approvalNeeds(state, { ...command, role, catalog })
    const asked = needs.length ? needs : (command.approval?.actions ?? [])
    const approval = asked.length && (await askApproval(asked, command.actor))
    await sendAgain([id], approval ? { approval: await approvalFor(command, approval) } : {})
  }

  async function settleMoney({ dataset }: HTMLElement): Promise<void> {
    const how = dataset.how === 'repaid' ? 'repaid' : 'returned'
    const [actor, at] = [client.actor(), client.now()]
    await client.persist((envelope) => ({
      ...envelope,
      rejected: resolveMoney(envelope.rejected ?? [], dataset.id ?? '', how, actor, at),
    }))
    syncStatus()
  }

  const actions: ActionTable = {
    sync: syncAndShow,
    'sync-status': openAndSync,
    'sync-resign': ({ dataset }) => resignRejected(dataset.id ?? ''),
    'sync-approve': ({ dataset }) => approveRejected(dataset.id ?? ''),
    'sync-retry': ({ dataset }) => sendAgain([dataset.id ?? '']),
    'sync-money-resolve': settleMoney,
    'sync-keep': async ({ dataset }) => {
      await syncer.keep(dataset.id ?? '')
      syncStatus()
    },
  }
  return { syncStatus, rejectedSection, rejectedRow, resignRejected, actions }
}
