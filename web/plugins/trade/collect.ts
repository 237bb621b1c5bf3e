/*
 * Takes payments for open debts: one sheet lists the debtors, a second one records what the chosen
 * debtor pays. Picking a row leads through `actions` to `openPaymentSheet`, which works out what
 * is due, offers single notas to tick and checks the form on submit. The payment is sent first and
 * the photo of its proof second, as the proof refers to the payment's id. Submitting again after a
 * refused photo skips the payment. The sheets of one `createDebtSheets` call share the `photo`
 * variable, which is cleared whenever a payment sheet opens.
 */
import { groupBalance } from '../../../shared/accounts/pockets.ts'
import { sum } from '../../../shared/core/money.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { receiptNumber } from '../../../shared/documents/source.ts'
import { lineDetail, lineTitle } from '../../../shared/documents/statement.ts'
import type { PaymentProofRow } from '../../../shared/payments/rows.ts'
import { findDebtors } from '../../../shared/plugins/trade/figures.ts'
import { isByHand } from '../../../shared/sale/payment-rules.ts'
import { customerAccountId, findAccount } from '../../../shared/value/account.ts'
import { describeMove } from '../../../shared/value/describe-move.ts'
import { accountDuesOf, type DueRow } from '../../../shared/value/dues.ts'
import { receivableBalance, settlementById } from '../../../shared/value/ledger.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { requireSyncedShift } from '../../client/money-shift.ts'
import { dayOf } from '../../client/page-memory.ts'
import type { Screen } from '../../client/screen.ts'
import type { SyncingClient } from '../../client/sync-briefly.ts'
import { t } from '../../i18n.ts'
import { dayText } from '../../reports/periods.ts'
import { colleagueDrawer } from '../../ui/colleague-drawer.ts'
import { dispatchChange } from '../../ui/dispatch-change.ts'
import { field } from '../../ui/fields.ts'
import { checkedValues, formText } from '../../ui/forms.ts'
import { attributes, type Content, fill, html, joinFacts, type Markup } from '../../ui/html.ts'
import { ghost, iconButton, listGroup, listRow } from '../../ui/kit.ts'
import { methodChoice } from '../../ui/method-choice.ts'
import { searchBox } from '../../ui/states.ts'
import { createSubmitTotal } from '../../ui/submit-total.ts'
import '../../ui/styles/trade.css'

/** Collects debts: a customer pays their notas, in full or in part. */

export type CollectClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'actor' | 'currentShift' | OpensSheets>

interface CollectDeps {
  document: Document
  /**
   * Null means that no photo was chosen; the one already in the sheet then stays.
   */
  takePhoto(): Promise<string | null>
  showReceipt(id: string): unknown
}

/**
 * Both the list of debtors and the payment sheet open under this name.
 */
const SHEET = 'trade-collect'
const ADD_PROOF: PaymentProofRow['action'] = 'add'
/** Limit of a payment's `reference`. */
const MAX_NOTE_LENGTH = 120

const remainingAmount = ({ remaining }: DueRow): number => remaining

/** Spreads an amount over the notas, which are sorted by age. `excess` is the money that is left after the last one. */
export function allocateOldestFirst(rows: ReadonlyArray<Pick<DueRow, 'saleId' | 'remaining'>>, amount: number) {
  // Goes down with each nota. With 70,000 for notas of 50,000 and 30,000, the shares are 50,000
  // and 20,000 and nothing is left. With 90,000 they are filled completely and 10,000 remains.
  let excess = amount
  const allocations = rows.flatMap(({ saleId, remaining }) => {
    const share = Math.min(excess, remaining)
    excess -= share
    // Notas that the money doesn't reach are dropped, so no allocation of 0 is returned.
    return share > 0 ? [{ saleId, amount: share }] : []
  })
  return { allocations, excess }
}

export function createDebtSheets(client: CollectClient, { document, takePhoto, showReceipt }: CollectDeps) {
  const money = (amount: number) => client.money(amount)
  // Kept outside the form because `proofSection` draws it, `setPhoto` replaces it and `submit`
  // sends it.
  let photo: string | null = null

  // ---------- choosing the debtor ----------

  function pickDebtor(): void {
    // Each row carries its name in lower case for the search and its account id for the payment
    // sheet.
    const rows = findDebtors(client.state).map(({ id, name, due, accountId }) =>
      listRow({
        title: name,
        trailing: html`<b class="amount">${money(due)}</b>`,
        action: 'trade-collect-customer',
        id,
        attrs: { 'data-name': name.toLowerCase(), 'data-account': accountId },
      }),
    )
    const body = rows.length
      ? html`<div class="collect stack loose">${searchBox('', t('customers.search'), 'debtor-search')}${listGroup(rows, 'debtor-rows')}</div>`
      : html`<p class="muted">${t('plugin.trade.empty')}</p>`
    // Nothing is submitted here: pressing a row triggers its action.
    client.showModal(t('plugin.trade.collect'), body, null, {
      name: SHEET,
      footer: false,
      safeToLeave: true,
      input: [{ on: '#debtor-search', run: filterDebtors }],
    })
  }

  function filterDebtors({ value }: HTMLInputElement): void {
    for (const row of document.querySelectorAll<HTMLElement>('.debtor-rows > [data-name]')) {
      // The search text is trimmed and put in lower case like `data-name`. An empty search matches
      // each name, so all rows come back.
      row.hidden = !row.dataset.name?.includes(value.trim().toLowerCase())
    }
  }

  // ---------- the payment ----------

  const proofSection = (): Content =>
    photo
      ? html`<img class="collect-photo" src="${photo}" alt="${t('plugin.trade.proof')}">${iconButton('close', t('proof.remove', { n: 1 }), 'trade-photo-remove')}`
      : html`${ghost(t('plugin.trade.proof'), 'trade-photo', { icon: 'camera' })}<span class="muted">${t('plugin.trade.proofLater')}</span>`

  function notasSection(accountId: string, notas: readonly DueRow[]): Markup | false {
    // A row without a kind counts as `carry` if it is carried over, else as `charge`. Only a
    // charge is named by its receipt number; other kinds get a title from the description of the
    // move.
    const row = ({ saleId, number, at, remaining, carry, kind = carry ? 'carry' : 'charge' }: DueRow) => {
      const about = describeMove(client.state, { id: saleId, accountId, kind }) ?? {}
      const name =
        kind === 'charge'
          ? `#${receiptNumber({ id: saleId, ...(number && { number }) })}`
          : lineTitle({ kind, about }, t)
      const details = joinFacts([dayText(dayOf(at)), lineDetail({ about }, t, money)])
      // The checkbox holds the `saleId`, by which `checkedNotas` finds the row again.
      return html`<label class="choice nota"><input type="checkbox" name="notas" value="${saleId}"><span class="choice-name">${name} <small>${details}</small></span><b class="amount">${money(remaining)}</b></label>`
    }
    return (
      notas.length > 0 &&
      html`<fieldset class="choices"><legend><b>${t('plugin.trade.invoices')}</b></legend><p class="muted">${t('plugin.trade.allocation')}</p>${notas.map(row)}</fieldset>`
    )
  }

  function openPaymentSheet(accountId: string): void {
    // This state is a snapshot for drawing the sheet and its limits. `isRecorded` reads
    // `client.state` anew, since it must notice the payment that was just sent.
    const { state, page } = client
    const account = findAccount(state, accountId)
    const ownDebt = { label: account?.label ?? '', balance: receivableBalance(state, accountId) }
    // A payment for a group settles the oldest of all its bills.
    const group = groupBalance(state, accountId)
    // Accounts with a credit are left out instead of being set off against the others: balances of
    // 30,000, 50,000 and -10,000 give a due amount of 80,000.
    const debts = [ownDebt, ...(group?.members ?? [])].filter(({ balance }) => balance > 0)
    const due = sum(debts, ({ balance }) => balance)
    // Stops before the sheet opens if the account is unknown or nothing is owed.
    if (!account || due <= 0) throw new Error(t('account.nothingDue'))
    // A customer's account is named by the customer's id, another account by its own id.
    const payer = account.kind === 'customer' && account.customerId ? { customerId: account.customerId } : { accountId }
    const methods = state.paymentMethods.filter(
      (method) => isByHand(method) && (method.type === 'cash' || method.type === 'transfer'),
    )
    // Notas that this device only has as a sum can't be selected: the server knows each nota, but not the sum.
    const { rows } = accountDuesOf(state, accountId)
    const isSingleEntry = ({ saleId, carry }: DueRow) => !carry || rowById(state.valueEntries, saleId) !== undefined
    // A group gets no notas to tick, so its payment is sent without allocations.
    const notas = group ? [] : rows.filter((row) => row.remaining > 0 && isSingleEntry(row))
    // Ids are created with the sheet, so that it records one payment, however often its button is pressed.
    const [id, proofId] = [client.uid(), client.uid()]
    // Decides whether a submit still has to send the payment or just the photo.
    const isRecorded = () => settlementById(client.state, id) !== undefined
    photo = null

    function checkedNotas(form: HTMLFormElement): DueRow[] {
      const ticked = checkedValues(form, 'notas')
      // Filters the notas and not the ticked ids, because this keeps their order by age, which
      // `allocateOldestFirst` needs.
      return notas.filter(({ saleId }) => ticked.includes(saleId))
    }

    /** Throws if the typed amount can't be accepted. */
    function readSettlement(form: HTMLFormElement) {
      const amount = Number(formText(form, 'amount'))
      const method = findById(methods, formText(form, 'methodId'))
      const amountError = (limit: number) => new Error(t('account.amountInvalid', { due: money(limit) }))
      // An empty field becomes 0 and text becomes NaN, and both are refused here. A missing
      // payment method is reported with the same message as a wrong amount.
      if (!Number.isInteger(amount) || amount < 1 || amount > due || !method) throw amountError(due)
      const selected = checkedNotas(form)
      const { allocations, excess } = allocateOldestFirst(selected, amount)
      // Ticked notas can't take more than they have open: 90,000 for notas of 50,000 and 30,000 is
      // refused with 80,000 as the limit. Without ticks the whole amount comes back as excess,
      // hence the check that something is selected.
      if (selected.length && excess > 0) throw amountError(sum(selected, remainingAmount))
      const note = formText(form, 'note')
      // Note and allocations are left out entirely when there are none, instead of being sent
      // empty.
      return {
        id,
        ...payer,
        storeId: page.activeStore,
        amount,
        payments: [{ methodId: method.id, amount, ...(note && { reference: note }) }],
        ...(note && { note }),
        ...(selected.length > 0 && { allocations }),
      }
    }

    async function submit(form: HTMLFormElement): Promise<void> {
      // False on a second press after the photo was refused. The form is then not read again, and
      // the work goes on with the photo.
      if (!isRecorded()) {
        // Reads the form before the sync, so a wrong amount is reported at once.
        const data = readSettlement(form)
        // Syncs first: if another till had just received the money for a nota, this payment would be refused after the
        // customer has handed it over.
        const shiftId = await requireSyncedShift(client, 'plugin.trade.needsShift')
        // If this is refused, the error ends the submit before the inputs are locked, so the form
        // can still be changed.
        await client.command('account.settle', { ...data, shiftId })
        // The payment is recorded and can't change any more, even if its photo is refused.
        for (const input of form.querySelectorAll('input')) input.disabled = true
      }
      // A refusal leaves the sheet open. Pressing again resends the photo under the same
      // `proofId`; taking the photo out first lets the sheet finish without it.
      if (photo) {
        // `payment: 0` is the position of the single payment in the settlement's list.
        const proof = { id: proofId, saleId: id, payment: 0, action: ADD_PROOF, photos: [photo] }
        await client.command('sale.paymentProof', proof)
      }
      client.closeModal()
      client.render()
      await showReceipt(id)
      client.toast(t('plugin.trade.paid'))
    }

    const submitTotal = createSubmitTotal(() => methods, money)

    /**
     * The amount that the sheet filled in: the sum of the ticked notas, else the whole debt. It follows the ticks until
     * somebody types another one.
     */
    let suggested = due
    function suggestAmount({ form }: HTMLInputElement): void {
      const field = form?.querySelector<HTMLInputElement>('[name="amount"]')
      // An amount that somebody typed differs from `suggested` and is left alone.
      if (!form || !field || Number(formText(form, 'amount')) !== suggested) return
      // With 80,000 due, ticking a nota of 50,000 suggests 50,000. Removing the tick makes the sum
      // 0, which falls back to 80,000. The cap keeps the suggestion within the limit that
      // `readSettlement` accepts.
      suggested = Math.min(due, sum(checkedNotas(form), remainingAmount)) || due
      field.value = String(suggested)
      // Setting `value` from code fires no event, so one is sent by hand for the handlers that
      // follow the input, such as those of `submitTotal`.
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }

    // The split by account appears only when several accounts owe money. The proof has a container
    // of its own, so that `setPhoto` can redraw it without touching what was typed.
    const body = html`<div class="collect stack loose">
      <p class="collect-due"><span>${t('account.balanceDue')}</span><b class="amount">${money(due)}</b></p>
      ${debts.length > 1 && listGroup(debts.map(({ label, balance }) => listRow({ title: label, trailing: money(balance) })))}
      ${field('amount', t('plugin.trade.amount'), due, 'number', { required: true, min: 1, max: due, step: 1 })}
      ${methodChoice('methodId', methods)}${colleagueDrawer(client)}
      <div class="collect-proof" ${attributes({ id: 'collect-proof' })}>${proofSection()}</div>
      ${notasSection(accountId, notas)}
      ${field('note', t('plugin.trade.notes'), '', 'text', { autocomplete: 'off', attrs: { maxlength: MAX_NOTE_LENGTH } })}</div>`
    client.showModal(`${t('plugin.trade.collect')}\u00a0· ${account.label}`, body, submit, {
      name: SHEET,
      cta: true,
      submit: t('plugin.trade.pay'),
      input: submitTotal.input,
      change: [{ on: '[name="notas"]', run: suggestAmount }],
    })
    // Has to come after `showModal`, which puts the form into the page; this sets the total for
    // the amount filled in at the start.
    submitTotal.updateTotal(document.querySelector('#modal-form'))
  }

  function setPhoto(newPhoto: string | null): void {
    const container = document.querySelector<HTMLElement>('#collect-proof')
    // The sheet may have been closed while the photo was being taken. The photo is then dropped.
    if (!container) return
    photo = newPhoto
    fill(container, html`${proofSection()}`)
    // Reports the new photo as a change, since replacing markup fires no such event itself.
    dispatchChange(container)
  }

  // An empty `data-account` also falls back to the account derived from the customer's id, because
  // of `||`.
  const actions: ActionTable = {
    'trade-collect': pickDebtor,
    'trade-collect-customer': ({ dataset }) => openPaymentSheet(dataset.account || customerAccountId(dataset.id ?? '')),
    'trade-photo': async () => {
      const chosen = await takePhoto()
      if (chosen) setPhoto(chosen)
    },
    'trade-photo-remove': () => setPhoto(null),
  }
  return { actions } satisfies Screen
}
