import { approvalNeeds } from '../../shared/access/approval-needs.ts'
import { storeView } from '../../shared/access/decision.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { roleBase, staffRole } from '../../shared/schemas/role-rights.ts'
import type { Approval, ClientCommand } from '../../shared/state/command.ts'
import type { PurchaseOrder } from '../../shared/stock/document-rows.ts'
import { nextDelivery } from '../../shared/stock/purchase-orders.ts'
import { paidOutFor } from '../../shared/wire/own-words.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { syncBriefly } from '../client/hear-others.ts'
import type { CashPayout } from '../client/paying-out.ts'
import type { StaffGrant } from '../client/signed-in.ts'
import { isSettled, type MoneyResolution, type RejectedRow } from '../device/envelope.ts'
import { leftMoneyPath } from '../device/refused/left-money.ts'
import { restOfRefusal, totalOf } from '../device/refused/like-slip.ts'
import { amountsByMethod, moneyTaken, reopenMoney, resolveMoney } from '../device/refused/refused-money.ts'
import { withSlipIds } from '../device/refused/refused-tables.ts'
import { RESIGN_CODES } from '../device/refused/sign-again.ts'
import { reportSettled } from '../device/refused/tell-settled.ts'
import type { SyncEngine } from '../device/sync/sync.ts'
import { t } from '../i18n.ts'
import type { AskReason } from '../till/reasons.ts'
import { field } from '../ui/fields.ts'
import { isFormOpen } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { methodName } from '../ui/method-name.ts'
import { staffName } from '../ui/staff-name.ts'
import { notice } from '../ui/states.ts'
import { askBeforeSending, methodsOf } from './money-box.ts'
import { isForManager } from './refused-row.ts'

/** Sends again what the server refused, with what it lacked: a PIN, an approval, a reason. */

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
  /** A grant of that member: from the server, or the one kept on this device. */
  verifyStaffPin(staffId: string, pin: string): Promise<StaffGrant | null>
  /** A manager's PIN for what that member did. */
  askApproval(needs: unknown, author: string): Promise<Approval>
  askReason: AskReason
  /** Hands money out of the drawer. */
  payOut(given: CashPayout): void
}

export function createRefusedSender(
  client: SenderClient,
  { syncer, verifyStaffPin, askApproval, askReason, payOut }: SenderDeps,
  sheet: { show(): void; syncAndShow(): Promise<void> },
) {
  const refusal = (id: string | undefined) => client.envelope?.rejected?.find((row) => row.id === id)
  const authorOf = ({ command }: RejectedRow) => findById(client.state.staff, command.actor)

  /** Refused commands have to fit what the shop went on with, so the till asks for that first. */
  async function sendAgain(
    ids: readonly string[],
    patch: Partial<ClientCommand> | ((command: ClientCommand) => Partial<ClientCommand>) = {},
  ): Promise<void> {
    await syncBriefly(client)
    // Whoever sends a sale again says that its money is there: where it is refused once more, that money is open again.
    if (ids.some((id) => refusal(id)?.resolution)) {
      await client.persist((latest) => ({ ...latest, rejected: reopenMoney(latest.rejected ?? [], ids) }))
    }
    for (const id of withSlipIds(client.envelope?.rejected ?? [], ids)) {
      const command = ids.includes(id) && refusal(id)?.command
      await syncer.requeue(id, command ? (typeof patch === 'function' ? patch(command) : patch) : {})
    }
    sheet.show()
    await sheet.syncAndShow()
  }

  /** All that a member did and that waits for a signature, in its order. */
  function unsigned({ id, command: { actor } }: RejectedRow): string[] {
    const isUnsigned = (row: RejectedRow) =>
      row.command.actor === actor && RESIGN_CODES.includes(row.code) && !isSettled(row)
    return (client.envelope?.rejected ?? []).flatMap((row) => (row.id === id || isUnsigned(row) ? row.id : []))
  }

  /** Rights that change refuse all that a member did offline: one PIN sends it again. */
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
          if (!isFormOpen(form)) return
          if (!grant?.grant || grant.expiresAt <= Date.parse(client.now())) throw new Error(t('pin.renewOnline'))
          await sendAgain(unsigned(row), { grant: grant.grant })
        } catch (error) {
          pin.value = ''
          throw error
        }
      },
      { submit: t('syncStatus.resign'), autofocus: '[name="pin"]' },
    )
  }

  /** Somebody has left, or has no drawer any more: a manager books what they did, in the manager's own name. */
  async function takeOver(row: RejectedRow): Promise<void> {
    const { actor } = row.command
    const name = staffName(client.state, actor)
    const { staffId, grant } = await askApproval([{ action: 'colleague', name }], actor)
    const isTheirs = (other: RejectedRow) =>
      other.command.actor === actor && isForManager(client, other) && !isSettled(other)
    const ids = (client.envelope?.rejected ?? []).flatMap((other) =>
      other.id === row.id || isTheirs(other) ? other.id : [],
    )
    const { state, page } = client
    const isOwner = roleBase(state, staffRole(state, findById(state.staff, staffId), page.activeStore)) === 'owner'
    await sendAgain(ids, ({ approval }) => ({
      actor: staffId,
      ...(grant && { grant }),
      // What a manager had allowed that member, they didn't allow this one: an owner agrees by the same PIN, a manager asks another.
      ...(isOwner && approval && { approval: { staffId, self: true, actions: approval.actions } }),
    }))
  }

  /** Asks for the approval that the command needs by now: the ceilings may have changed too. */
  async function approveRejected(id: string): Promise<void> {
    const row = refusal(id)
    if (!row || !client.envelope) return
    const { command } = row
    const state = storeView(client.state, client.page.activeStore)
    const role = findById(state.staff, command.actor)?.role ?? ''
    const catalog = client.envelope.catalogSnapshots?.[command.catalogVersion ?? ''] ?? null
    const needs = approvalNeeds(state, { ...command, role, catalog })
    const asked = needs.length ? needs : (command.approval?.actions ?? [])
    const approval = asked.length ? { approval: await askApproval(asked, command.actor) } : {}
    // Nobody gave a reason for a dish that the kitchen had received unknown to this till.
    const isVoid = needs.some(({ action }) => action === 'void') && !command.data.voidReason
    if (isVoid) giveReason(row, approval)
    else await sendAgain([id], approval)
  }

  function giveReason({ id, command }: RejectedRow, patch: Partial<ClientCommand> = {}): void {
    askReason('void', { title: t('reasons.type.void') }, (voidReason) =>
      sendAgain([id], { ...patch, data: { ...command.data, voidReason } }),
    )
  }

  function retryRejected(id: string): unknown {
    const row = refusal(id)
    if (row && isForManager(client, row)) return takeOver(row)
    if (row?.code === 'REASON_REQUIRED') return giveReason(row)
    const { data } = row?.command ?? {}
    const order = row?.code === 'DELIVERY_RECEIVED' && rowById(client.state.documents, data?.purchaseId)
    // Somebody says that this is another delivery: it comes after those that were received.
    if (order) return sendAgain([id], { data: { ...data, ...nextDelivery(order as PurchaseOrder) } })
    return sendAgain([id])
  }

  function askFirst(send: (id: string) => unknown) {
    return ({ dataset: { id = '' } }: HTMLElement): unknown => {
      const row = refusal(id)
      const text = row && askBeforeSending(row)
      if (!text) return send(id)
      const title = t('syncStatus.retry')
      const options = { kind: 'dialog', submit: title, name: 'send-again' } as const
      return client.showModal(title, html`<p>${text}</p>`, () => send(id), options)
    }
  }

  async function resolve(id: string, how: MoneyResolution['how']): Promise<void> {
    const [actor, at] = [client.actor(), client.now()]
    await client.persist((envelope) => ({
      ...envelope,
      rejected: resolveMoney(envelope.rejected ?? [], id, how, actor, at),
    }))
    // Another till would offer the same money until the next sync.
    reportSettled(client).catch(console.error)
  }

  async function settleMoney({ dataset }: HTMLElement): Promise<void> {
    await resolve(dataset.id ?? '', dataset.how === 'repaid' ? 'repaid' : 'returned')
    sheet.show()
  }

  /** Whether somebody at another till has said what became of it: where no shift was open, no drawer tells of that. */
  async function isSettledElsewhere(id: string): Promise<boolean> {
    if (client.networkDown()) return false
    const news = await client.request('GET', leftMoneyPath(client.envelope))
    const { settled = [] } = news as { settled?: ReadonlyArray<{ id: string }> }
    return settled.some((row) => row.id === id)
  }

  /** Gives money that came by card or code, perhaps with some cash, out of the drawer: all, or what no similar slip counts. */
  function payOutMoney({ dataset: { id = '', action } }: HTMLElement): void {
    const row = refusal(id)
    const taken = row && moneyTaken(row)
    if (!taken) return
    const { state, money } = client
    const isRest = action === 'sync-money-rest'
    const came = isRest ? restOfRefusal(state, row) : amountsByMethod(state, row)
    const what = [t('payStatus.resolution.refunded'), row.table ?? taken.payer, row.command.data.number]
    const methods = methodsOf(row, { money, methodName: (methodId) => methodName(state, { methodId }) })
    const slip = [methods, taken.reference].filter(Boolean).join(' ')
    payOut({
      amount: isRest ? totalOf(came) : taken.amount,
      reason: what.filter(Boolean).join(' · '),
      moneyId: id,
      // Money that came while no shift was open counts in none.
      ...(taken.shiftId && { came, cameIn: taken.shiftId }),
      word: t('payBack.word', { name: staffName(state, row.command.actor), what: slip }),
      // By now this money may pay for a dish that its table has ordered since.
      isOwed: async () =>
        refusal(id)?.resolution === undefined &&
        refusal(id) !== undefined &&
        !paidOutFor(client.state, id).length &&
        !(await isSettledElsewhere(id)),
      // This till refused it by itself.
      isOnlyKnownHere: () => refusal(id)?.status === null,
      async afterPayout() {
        await resolve(id, 'returned')
        sheet.show()
      },
    })
  }

  const actions: ActionTable = {
    'sync-resign': askFirst(resignRejected),
    'sync-approve': askFirst(approveRejected),
    'sync-retry': askFirst(retryRejected),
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
