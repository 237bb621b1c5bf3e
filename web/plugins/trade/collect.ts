import { groupBalance } from '../../../shared/accounts/pockets.ts'
import { sum } from '../../../shared/core/money.ts'
import { rowById } from '../../../shared/core/row-index.ts'
import { findById } from '../../../shared/core/validate.ts'
import { receiptNumber } from '../../../shared/documents/source.ts'
import { lineDetail, lineTitle } from '../../../shared/documents/statement.ts'
import type { PaymentProofRow } from '../../../shared/payments/rows.ts'
import { debtorsOf } from '../../../shared/plugins/trade/figures.ts'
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
import { dispatchChange } from '../../ui/dispatch-change.ts'
import { field } from '../../ui/fields.ts'
import { checkedValues, formText } from '../../ui/forms.ts'
import { attributes, type Content, fill, html, joinFacts, type Markup } from '../../ui/html.ts'
import { ghost, iconButton, listGroup, listRow } from '../../ui/kit.ts'
import { methodChoice } from '../../ui/method-choice.ts'
import { searchBox } from '../../ui/states.ts'
import { createSubmitTotal } from '../../ui/submit-total.ts'
import '../../ui/styles/trade.css'

/** Somebody comes by on a Friday and pays what stands on their notas, all or a part of it. */

export type CollectClient = SyncingClient &
  Pick<Client, 'state' | 'page' | 'command' | 'money' | 'uid' | 'currentShift' | OpensSheets>

interface CollectDeps {
  document: Document
  takePhoto(): Promise<string | null>
  showReceipt(id: string): unknown
}

const SHEET = 'trade-collect'
const ADDED: PaymentProofRow['action'] = 'add'
/** What a payment's reference may have. */
const NOTE_MAX = 120

const openOf = ({ remaining }: DueRow): number => remaining

/** What each ticked nota gets of an amount, the oldest first; and what none of them takes. */
export function oldestPaidFirst(rows: ReadonlyArray<Pick<DueRow, 'saleId' | 'remaining'>>, amount: number) {
  let rest = amount
  const allocations = rows.flatMap(({ saleId, remaining }) => {
    const share = Math.min(rest, remaining)
    rest -= share
    return share > 0 ? [{ saleId, amount: share }] : []
  })
  return { allocations, rest }
}

export function createCollect(client: CollectClient, { document, takePhoto, showReceipt }: CollectDeps) {
  const money = (amount: number) => client.money(amount)
  let photo: string | null = null

  // ---------- who pays ----------

  function pick(): void {
    const rows = debtorsOf(client.state).map(({ id, name, due, accountId }) =>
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
    client.showModal(t('plugin.trade.collect'), body, null, {
      name: SHEET,
      footer: false,
      safeToLeave: true,
      input: [{ on: '#debtor-search', run: find }],
    })
  }

  function find({ value }: HTMLInputElement): void {
    for (const row of document.querySelectorAll<HTMLElement>('.debtor-rows > [data-name]')) {
      row.hidden = !row.dataset.name?.includes(value.trim().toLowerCase())
    }
  }

  // ---------- what they pay ----------

  const proofPart = (): Content =>
    photo
      ? html`<img class="collect-photo" src="${photo}" alt="${t('plugin.trade.proof')}">${iconButton('close', t('proof.remove', { n: 1 }), 'trade-photo-remove')}`
      : html`${ghost(t('plugin.trade.proof'), 'trade-photo', { icon: 'camera' })}<span class="muted">${t('plugin.trade.proofLater')}</span>`

  function notasPart(accountId: string, notas: readonly DueRow[]): Markup | false {
    const row = ({ saleId, number, at, remaining, carry, kind = carry ? 'carry' : 'charge' }: DueRow) => {
      const about = describeMove(client.state, { id: saleId, accountId, kind }) ?? {}
      const name =
        kind === 'charge'
          ? `#${receiptNumber({ id: saleId, ...(number && { number }) })}`
          : lineTitle({ kind, about }, t)
      const what = joinFacts([dayText(dayOf(at)), lineDetail({ about }, t, money)])
      return html`<label class="choice nota"><input type="checkbox" name="notas" value="${saleId}"><span class="choice-name">${name} <small>${what}</small></span><b class="amount">${money(remaining)}</b></label>`
    }
    return (
      notas.length > 0 &&
      html`<fieldset class="choices"><legend><b>${t('plugin.trade.invoices')}</b></legend><p class="muted">${t('plugin.trade.allocation')}</p>${notas.map(row)}</fieldset>`
    )
  }

  function collect(accountId: string): void {
    const { state, page } = client
    const account = findAccount(state, accountId)
    const own = { label: account?.label ?? '', balance: receivableBalance(state, accountId) }
    // Whoever pays for a group pays the oldest of all its bills.
    const group = groupBalance(state, accountId)
    const owed = [own, ...(group?.members ?? [])].filter(({ balance }) => balance > 0)
    const due = sum(owed, ({ balance }) => balance)
    if (!account || due <= 0) throw new Error(t('account.nothingDue'))
    const payer = account.kind === 'customer' && account.customerId ? { customerId: account.customerId } : { accountId }
    const methods = state.paymentMethods.filter(
      (method) => isByHand(method) && (method.type === 'cash' || method.type === 'transfer'),
    )
    // Notas that this device only has as a sum can't be named: the server knows each of them, and no sum.
    const { rows } = accountDuesOf(state, accountId)
    const isKnown = ({ saleId, carry }: DueRow) => !carry || rowById(state.valueEntries, saleId) !== undefined
    const notas = group ? [] : rows.filter((row) => row.remaining > 0 && isKnown(row))
    // One sheet is one payment, however often its button is pressed.
    const [id, proofId] = [client.uid(), client.uid()]
    const isRecorded = () => settlementById(client.state, id) !== undefined
    photo = null

    function chosenIn(form: HTMLFormElement): DueRow[] {
      const ticked = checkedValues(form, 'notas')
      return notas.filter(({ saleId }) => ticked.includes(saleId))
    }

    /** The money as it was typed, or why it can't be taken. */
    function settlement(form: HTMLFormElement) {
      const amount = Number(formText(form, 'amount'))
      const method = findById(methods, formText(form, 'methodId'))
      const invalid = (most: number) => new Error(t('account.amountInvalid', { due: money(most) }))
      if (!Number.isInteger(amount) || amount < 1 || amount > due || !method) throw invalid(due)
      const chosen = chosenIn(form)
      const { allocations, rest } = oldestPaidFirst(chosen, amount)
      if (chosen.length && rest > 0) throw invalid(sum(chosen, openOf))
      const note = formText(form, 'note')
      return {
        id,
        ...payer,
        storeId: page.activeStore,
        amount,
        payments: [{ methodId: method.id, amount, ...(note && { reference: note }) }],
        ...(note && { note }),
        ...(chosen.length > 0 && { allocations }),
      }
    }

    async function submit(form: HTMLFormElement): Promise<void> {
      if (!isRecorded()) {
        const data = settlement(form)
        // A nota that was paid at another till a minute ago would be refused once this money has been taken too.
        const shiftId = await requireSyncedShift(client, 'plugin.trade.needsShift')
        await client.command('account.settle', { ...data, shiftId })
        // A photo may still be refused; the money is taken, and stays what it was.
        for (const input of form.querySelectorAll('input')) input.disabled = true
      }
      if (photo) {
        const proof = { id: proofId, saleId: id, payment: 0, action: ADDED, photos: [photo] }
        await client.command('sale.paymentProof', proof)
      }
      client.closeModal()
      client.render()
      await showReceipt(id)
      client.toast(t('plugin.trade.paid'))
    }

    const taken = createSubmitTotal(() => methods, money)

    /** The amount is that of the ticked notas, else the whole debt, unless somebody typed another. */
    let offered = due
    function follow({ form }: HTMLInputElement): void {
      const field = form?.querySelector<HTMLInputElement>('[name="amount"]')
      if (!form || !field || Number(formText(form, 'amount')) !== offered) return
      offered = Math.min(due, sum(chosenIn(form), openOf)) || due
      field.value = String(offered)
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }

    const body = html`<div class="collect stack loose">
      <p class="collect-due"><span>${t('account.balanceDue')}</span><b class="amount">${money(due)}</b></p>
      ${owed.length > 1 && listGroup(owed.map(({ label, balance }) => listRow({ title: label, trailing: money(balance) })))}
      ${field('amount', t('plugin.trade.amount'), due, 'number', { required: true, min: 1, max: due, step: 1 })}
      ${methodChoice('methodId', methods)}
      <div class="collect-proof" ${attributes({ id: 'collect-proof' })}>${proofPart()}</div>
      ${notasPart(accountId, notas)}
      ${field('note', t('plugin.trade.notes'), '', 'text', { autocomplete: 'off', attrs: { maxlength: NOTE_MAX } })}</div>`
    client.showModal(`${t('plugin.trade.collect')}\u00a0· ${account.label}`, body, submit, {
      name: SHEET,
      cta: true,
      submit: t('plugin.trade.pay'),
      input: taken.input,
      change: [{ on: '[name="notas"]', run: follow }],
    })
    taken.updateTotal(document.querySelector('#modal-form'))
  }

  function setPhoto(chosen: string | null): void {
    const place = document.querySelector<HTMLElement>('#collect-proof')
    if (!place) return
    photo = chosen
    fill(place, html`${proofPart()}`)
    dispatchChange(place)
  }

  const actions: ActionTable = {
    'trade-collect': pick,
    'trade-collect-customer': ({ dataset }) => collect(dataset.account || customerAccountId(dataset.id ?? '')),
    'trade-photo': async () => {
      const chosen = await takePhoto()
      if (chosen) setPhoto(chosen)
    },
    'trade-photo-remove': () => setPhoto(null),
  }
  return { actions } satisfies Screen
}
