/*
 * Opens the sheet that puts one value item into the basket, with a fixed or typed amount and, for
 * bearer value, a card code. Submitting sends no command from here: it adds a basket line and
 * schedules the cart. The line carries only the reference of the card, while the code goes into
 * the `codes` map that the caller passes in. The form is read and checked before the basket is
 * touched, so a refused form leaves the basket as it was.
 */
import { findById } from '../../shared/core/validate.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { cardCodeFor, groupCode, newCardCode, normalizeCardCode } from '../../shared/value/cards.ts'
import { isBearerValue, isServiceVoucher } from '../../shared/value/value-items.ts'
import { isCardTaken } from '../../shared/value/value-lines.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, textField } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { headlineAmount } from '../ui/money-sheet.ts'

/** Adds a balance, a punch card, a gift card or a voucher to the basket, which may hold one of them. */

type IssueClient = Pick<Client, 'state' | 'page' | 'money' | 'uid' | 'can' | OpensSheets>

interface IssueDeps {
  freezeCatalog(): void
  putLine(line: BasketLine, index: number | null): void
  scheduleCart(): void
  chooseCustomer(): unknown
  /** Card codes by their reference. Only this till has them. */
  codes: Map<string, string>
}

/**
 * Gives each code 80 random bits before `newCardCode` turns them into text.
 */
const CODE_BYTES = 10
/**
 * Draws from `crypto` because the numbers of `Math.random` can be predicted, and a card code must
 * be hard to guess.
 */
export const randomCode = (): string => newCardCode(crypto.getRandomValues(new Uint8Array(CODE_BYTES)))

const MAX_CODE_LENGTH = 24

/**
 * The attributes are only hints for the keyboard of a phone. They guarantee nothing about the
 * text, so `readCard` normalizes it.
 */
export const cardCodeField = (name: string, label: string, help: string): Markup =>
  textField(name, label, '', MAX_CODE_LENGTH, { help, attrs: { autocapitalize: 'characters', autocorrect: 'off' } })

/** The kind of value, in the words of buyers. */
function valueKind(item: Item): string {
  // Tested first, because a voucher is recognized by `isServiceVoucher` and not by the type that
  // the line below reads. An item without a type counts as `stored`, and the units are named only
  // if there are any.
  if (isServiceVoucher(item)) return t('prepaid.type.voucher')
  const kind = t(`prepaid.type.${item.value?.type ?? 'stored'}`)
  return item.value?.units ? `${kind} · ${t('prepaid.unitsOf', { count: item.value.units })}` : kind
}

export function createIssueSheet(client: IssueClient, deps: IssueDeps) {
  const { money, page } = client

  /** The reason why this item can't be sold now, or null. */
  function refusal(item: Item): string | null {
    // The prepaid setting gates all value items, the gift card setting only gift cards. A gift
    // card therefore needs both to be on.
    const { prepaid, giftcards } = client.state.settings
    const isOff = !prepaid?.enabled || (item.value?.type === 'giftcard' && !giftcards?.enabled)
    if (isOff) return t('error.PREPAID_DISABLED')
    // A basket line knows only the id of its item, so the kind has to be looked up. A line whose
    // item can't be found doesn't block the sale.
    const hasValueLine = page.basket.some((line) => findById(client.state.items, line.itemId)?.kind === 'value')
    return hasValueLine ? t('prepaid.oneAtATime') : null
  }

  // An item with a fixed amount shows its price and gets no amount field, so `submit` must not
  // read one. For a free amount the limits and their defaults have to match those in
  // `typedAmount`, which does the actual check.
  function amountPart(item: Item): Markup {
    const { amountMode, min = 1, max = Number.MAX_SAFE_INTEGER } = item.value ?? {}
    const kind = valueKind(item)
    if (amountMode !== 'free') return headlineAmount({ label: kind, amount: money(item.price) })
    const help = t('prepaid.amountRange', { min: money(min), max: money(max) })
    return html`<p class="muted">${kind}</p>${field('amount', t('prepaid.amount'), '', 'number', { money: true, min, max, required: true, full: true, help })}`
  }

  const codePart = (newCode: string): Markup =>
    html`<div class="new-code"><small>${t('prepaid.codeNew')}</small><b>${groupCode(newCode)}</b></div>${cardCodeField('scanned', t('prepaid.codeScan'), t('prepaid.codeScanHelp'))}`

  function typedAmount(item: Item, form: HTMLFormElement): number {
    // Both limits are included: with a range of 50 to 100, 50 and 100 pass, while 49, 101 and 60.5
    // are refused. An empty field becomes NaN and is refused as well.
    const { min = 1, max = Number.MAX_SAFE_INTEGER } = item.value ?? {}
    const amount = Number(formText(form, 'amount') || Number.NaN)
    if (!Number.isInteger(amount) || amount < min || amount > max)
      throw new FieldError('amount', t('error.VALUE_AMOUNT_OUT_OF_RANGE'))
    return amount
  }

  /** Returns the reference of the card. Its code stays on this till. */
  function readCard(newCode: string, form: HTMLFormElement): string {
    // A scanned code replaces the new one shown on the sheet. If the scan can't be normalized, the
    // form is refused rather than falling back to the new code.
    const scanned = formText(form, 'scanned')
    const code = scanned ? normalizeCardCode(scanned) : newCode
    if (!code) throw new FieldError('scanned', t('error.INVALID_CODE'))
    const ref = cardCodeFor(client.state, code)
    // Comes before the map is written, so a card that is already taken leaves no entry behind.
    if (isCardTaken(client.state, ref)) throw new FieldError('scanned', t('error.CODE_TAKEN'))
    deps.codes.set(ref, code)
    return ref
  }

  return function openIssueSheet(item: Item): void {
    if (!client.can('sale.complete')) return
    const reason = refusal(item)
    if (reason) throw new Error(reason)
    // Value that isn't held by its bearer belongs to a customer's account, so without a customer
    // there is nowhere to put it. The toast offers to choose one; the sheet itself doesn't open.
    if (!isBearerValue(item) && !page.customerId) {
      const action = { label: t('customers.add'), run: deps.chooseCustomer }
      client.toast(t('error.PREPAID_ACCOUNT_REQUIRED'), { error: true, action })
      return
    }
    // Made once per opening, because the sheet shows this code and `submit` has to register the
    // same one. It also marks bearer value below: null means no code part and no `code` on the
    // line.
    const newCode = isBearerValue(item) ? randomCode() : null
    const hasFreeAmount = item.value?.amountMode === 'free'
    const submit = (form: HTMLFormElement) => {
      // Both reads can throw, so they stand before the catalog is frozen and the line is added.
      // Spreading `false` or null adds nothing, which keeps `price` off a line with a fixed price
      // and `code` off a line for an account.
      const price = hasFreeAmount && { price: typedAmount(item, form) }
      const code = newCode && { code: readCard(newCode, form) }
      deps.freezeCatalog()
      deps.putLine({ id: client.uid(), itemId: item.id, quantity: 1, ...price, ...code }, null)
      client.closeModal()
      client.render()
      deps.scheduleCart()
    }
    client.showModal(item.name, html`${amountPart(item)}${newCode && codePart(newCode)}`, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('prepaid.addToBasket'),
      name: 'prepaid-issue',
    })
  }
}
