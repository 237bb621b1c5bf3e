import { approvalNeeds } from '../../shared/access/approval-needs.ts'
import { storeView } from '../../shared/access/decision.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { roleBase, staffRole } from '../../shared/schemas/role-rights.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import type { PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { nextDeliveryFields } from '../../shared/stock/purchase-orders.ts'
import { payoutsFor } from '../../shared/wire/own-words.ts'
import type { ApprovalNeed, AskApproval } from '../access/approval-sheet.ts'
import type { CashPayout } from '../client/cash-payout.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { StaffGrant } from '../client/signed-in.ts'
import { syncBriefly } from '../client/sync-briefly.ts'
import { isSettled, type MoneyResolution, type RejectedRow } from '../device/envelope.ts'
import { leftMoneyPath } from '../device/refused/left-money.ts'
import { amountsByMethod, moneyTaken, reopenMoney, resolveMoney } from '../device/refused/refused-money.ts'
import { withSlipIds } from '../device/refused/refused-tables.ts'
import { reportSettled } from '../device/refused/report-settled.ts'
import { RESIGN_CODES } from '../device/refused/sign-again.ts'
import { restOfRefusal, totalOf } from '../device/refused/similar-slip.ts'
import type { SyncEngine } from '../device/sync/sync.ts'
import { t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { field } from '../ui/fields.ts'
import { isFormOpen } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { methodName } from '../ui/method-name.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { paymentMethodsText, resendWarning } from './money-box.ts'
import { isForManager } from './refused-row.ts'

/** Sends refused commands again, after adding a missing PIN, approval or reason. */

export type SenderClient = Pick<
  Client,
  | 'envelope'
  | 'state'
  | 'page'
  | 'persist'
  | 'request'
  | 'sync'
  | 'showModal'
  | 'closeModal'
  | 'networkDown'
  | 'money'
  | 'actor'
  | 'now'
>

export interface SenderDeps {
  syncer: Pick<SyncEngine, 'requeue' | 'keep'>
  /** A grant from the server, or the one stored on this device. */
  verifyStaffPin(staffId: string, pin: string): Promise<StaffGrant | null>
  askApproval: AskApproval
  askReason: AskReason
  /** Pays money out of the drawer. */
  payOut(payout: CashPayout): void
}

export function createRefusedSender(
  client: SenderClient,
  { syncer, verifyStaffPin, askApproval, askReason, payOut }: SenderDeps,
  sheet: { show(): void; syncAndShow(): Promise<void> },
) {
  const findRefusal = (id: string | undefined) => client.envelope?.rejected?.find((row) => row.id === id)
  const findAuthor = ({ command }: RejectedRow) => findById(client.state.staff, command.actor)

  /** Syncs first, because the commands have to fit the shop's current state. */
  async function sendAgain(
    ids: readonly string[],
    patch: Partial<ClientCommand> | ((command: ClientCommand) => Partial<ClientCommand>) = {},
  ): Promise<void> {
    await syncBriefly(client)
    // Sending a sale again means that its money is there. If it is refused once more, that money is unsettled again.
    if (ids.some((id) => findRefusal(id)?.resolution)) {
      await client.persist((latest) => ({ ...latest, rejected: reopenMoney(latest.rejected ?? [], ids) }))
    }
    for (const id of withSlipIds(client.envelope?.rejected ?? [], ids)) {
      const command = ids.includes(id) && findRefusal(id)?.command
      await syncer.requeue(id, command ? (typeof patch === 'function' ? patch(command) : patch) : {})
    }
    sheet.show()
    await sheet.syncAndShow()
  }

  /** The author's commands that need a new PIN, in their order. */
  function unsignedIds({ id, command: { actor } }: RejectedRow): string[] {
    const isUnsigned = (row: RejectedRow) =>
      row.command.actor === actor && RESIGN_CODES.includes(row.code) && !isSettled(row)
    return (client.envelope?.rejected ?? []).flatMap((row) => (row.id === id || isUnsigned(row) ? row.id : []))
  }

  /**
   * Asks for a member's PIN, and sends all of their offline commands again that a change of permissions had refused.
   */
  function resignRejected(id: string): void {
    const row = findRefusal(id)
    const author = row && findAuthor(row)
    if (!author) return
    client.showModal(
      t('syncStatus.resignTitle'),
      html`${notice(t('syncStatus.resignHelp', { name: author.name }))}${field('pin', t('pin.pin'), '', 'password', { required: true, inputmode: 'numeric', autocomplete: 'off' })}`,
      async (form) => {
        const pin = form.elements.namedItem('pin') as HTMLInputElement
        try {
          const grant = await verifyStaffPin(author.id, pin.value)
          if (!isFormOpen(form)) return
          if (!grant?.grant || grant.expiresAt <= Date.parse(client.now())) throw new Error(t('pin.renewOnline'))
          await sendAgain(unsignedIds(row), { grant: grant.grant })
        } catch (error) {
          pin.value = ''
          throw error
        }
      },
      { submit: t('syncStatus.resign'), autofocus: '[name="pin"]' },
    )
  }

  /** Lets a manager book commands in their own name if the author has left, or lacks a drawer or a permission. */
  async function takeOverCommands(row: RejectedRow): Promise<void> {
    const { actor } = row.command
    const name = staffName(client.state, actor)
    const { staffId, grant } = await askApproval([{ action: 'colleague', name }], { author: actor })
    const needsTakeOver = (refusal: RejectedRow) =>
      refusal.command.actor === actor && isForManager(client, refusal) && !isSettled(refusal)
    const ids = (client.envelope?.rejected ?? []).flatMap((refusal) =>
      refusal.id === row.id || needsTakeOver(refusal) ? refusal.id : [],
    )
    const { state, page } = client
    const isOwner = roleBase(state, staffRole(state, findById(state.staff, staffId), page.activeStore)) === 'owner'
    await sendAgain(ids, ({ approval }) => ({
      actor: staffId,
      ...(grant && { grant }),
      // The old approval was for the author. An owner approves with the same PIN, but a manager has to ask another.
      ...(isOwner && approval && { approval: { staffId, self: true, actions: approval.actions } }),
    }))
  }

  /**
   * Asks a manager for the missing approvals, and sends the command again. Determines them anew, because the limits may
   * have changed.
   */
  async function approveRejected(id: string): Promise<void> {
    const row = findRefusal(id)
    if (!row || !client.envelope) return
    const { command } = row
    const state = storeView(client.state, client.page.activeStore)
    const role = findById(state.staff, command.actor)?.role ?? ''
    const catalog = client.envelope.catalogSnapshots?.[command.catalogVersion ?? ''] ?? null
    const needs = approvalNeeds(state, { ...command, role, catalog })
    const requested = needs.length ? needs : ((command.approval?.actions ?? []) as ApprovalNeed[])
    const context = { author: command.actor, type: command.type }
    const approval = requested.length ? { approval: await askApproval(requested, context) } : {}
    // No reason was asked for, since the till didn't know that the kitchen had received the dish.
    const isVoid = needs.some(({ action }) => action === 'void') && !command.data.voidReason
    if (isVoid) askReasonAndSend(row, approval)
    else await sendAgain([id], approval)
  }

  function askReasonAndSend({ id, command }: RejectedRow, patch: Partial<ClientCommand> = {}): void {
    askReason('void', { title: t('reasons.type.void') }, (voidReason) =>
      sendAgain([id], { ...patch, data: { ...command.data, voidReason } }),
    )
  }

  /** Sends a refused command again, after asking for what it lacks. */
  function retryRejected(id: string): unknown {
    const row = findRefusal(id)
    if (row && isForManager(client, row)) return takeOverCommands(row)
    if (row?.code === 'REASON_REQUIRED') return askReasonAndSend(row)
    const { data } = row?.command ?? {}
    const order = row?.code === 'DELIVERY_RECEIVED' && rowById(client.state.documents, data?.purchaseId)
    // Retrying means that this is another delivery, so number it after those already received.
    if (order) return sendAgain([id], { data: { ...data, ...nextDeliveryFields(order as PurchaseOrder) } })
    return sendAgain([id])
  }

  /** Returns the action of a button, which asks first if the money of its command was already settled. */
  function withWarning(send: (id: string) => unknown) {
    return ({ dataset: { id = '' } }: HTMLElement): unknown => {
      const row = findRefusal(id)
      const text = row && resendWarning(row)
      if (!text) return send(id)
      const title = t('syncStatus.retry')
      const options = { kind: 'dialog', submit: title, name: 'send-again' } as const
      return client.showModal(title, html`<p>${text}</p>`, () => send(id), options)
    }
  }

  async function resolveRefusal(id: string, how: MoneyResolution['how']): Promise<void> {
    const [actor, at] = [client.actor(), client.now()]
    await client.persist((envelope) => ({
      ...envelope,
      rejected: resolveMoney(envelope.rejected ?? [], id, how, actor, at),
    }))
    // Report it at once, or other tills offer the same money until the next sync.
    reportSettled(client).catch(console.error)
  }

  async function settleMoney({ dataset }: HTMLElement): Promise<void> {
    await resolveRefusal(dataset.id ?? '', dataset.how === 'repaid' ? 'repaid' : 'returned')
    sheet.show()
  }

  /** Asks the server, since no drawer records what another till settled without an open shift. */
  async function isSettledElsewhere(id: string): Promise<boolean> {
    if (client.networkDown()) return false
    const news = await client.request('GET', leftMoneyPath(client.envelope))
    const { settled = [] } = news as { settled?: ReadonlyArray<{ id: string }> }
    return settled.some((row) => row.id === id)
  }

  /** Returns a card or code payment in cash: all of it, or the part that no similar slip accounts for. */
  function payOutMoney({ dataset: { id = '', action } }: HTMLElement): void {
    const row = findRefusal(id)
    const takenMoney = row && moneyTaken(row)
    if (!takenMoney) return
    const { state, money } = client
    const isRest = action === 'sync-money-rest'
    const paymentRows = isRest ? restOfRefusal(state, row) : amountsByMethod(state, row)
    const reasonParts = [t('payStatus.resolution.refunded'), row.table ?? takenMoney.payer, row.command.data.number]
    const methods = paymentMethodsText(row, { money, methodName: (methodId) => methodName(state, { methodId }) })
    const slip = [methods, takenMoney.reference].filter(Boolean).join(' ')
    payOut({
      amount: isRest ? totalOf(paymentRows) : takenMoney.amount,
      reason: reasonParts.filter(Boolean).join(' · '),
      moneyId: id,
      // Money that arrived without an open shift belongs to none.
      ...(takenMoney.shiftId && { came: paymentRows, cameIn: takenMoney.shiftId }),
      word: t('payBack.word', { name: staffName(state, row.command.actor), what: slip }),
      // Checked again, since the money may now pay for later dishes of the table. The server is asked first: until it
      // answers, this till may send the refused command again.
      isOwed: async () =>
        !(await isSettledElsewhere(id)) &&
        findRefusal(id) !== undefined &&
        findRefusal(id)?.resolution === undefined &&
        !payoutsFor(client.state, id).length,
      // Refused by this till, not by the server.
      isOnlyKnownHere: () => findRefusal(id)?.status === null,
      async afterPayout() {
        await resolveRefusal(id, 'returned')
        sheet.show()
      },
    })
  }

  const actions: ActionTable = {
    'sync-resign': withWarning(resignRejected),
    'sync-approve': withWarning(approveRejected),
    'sync-retry': withWarning(retryRejected),
    'sync-money-resolve': settleMoney,
    'sync-money-cash': payOutMoney,
    'sync-money-rest': payOutMoney,
    'sync-keep': async ({ dataset }) => {
      await syncer.keep(dataset.id ?? '')
      sheet.show()
    },
  }
  return { resignRejected, actions }
}
