/*
 * Draws a form that issues up to BATCH_MAX cards of one value item and charges them to an account
 * through a single command. openBatch checks that an item, a charging method and an account exist
 * and fills the form; updateTotal recomputes the total on input; issueCards reads the form again,
 * validates it and sends the command. The command names the cards only by reference. Their plain
 * codes go into the map passed in as codes, keyed by reference, once the command has succeeded,
 * and showFaces then displays them.
 */
import { chargingMethods, isOpenFolio, openCustomerFolios } from '../../shared/accounts/folios.ts'
import { findById } from '../../shared/core/validate.ts'
import { BATCH_MAX } from '../../shared/prepaid/batch.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { cardCodeFor, resolveCard } from '../../shared/value/cards.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { isBearerValue } from '../../shared/value/value-items.ts'
import { openAccountOptions } from '../accounts/account-words.ts'
import type { ActionTable, Client, OpensSheets, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, fill, html } from '../ui/html.ts'
import { summaryRow, textButton } from '../ui/kit.ts'
import type { CardFaces } from './card-faces.ts'
import { randomCode } from './issue-sheet.ts'

/** Issues many cards of one kind, charged to one account: an agency, a company or a guest. */

type BatchClient = Pick<Client, 'state' | 'page' | 'money' | 'uid' | 'can' | 'command' | 'currentShift' | OpensSheets>

interface BatchDeps {
  codes: Map<string, string>
  showFaces: CardFaces['showFaces']
  /** Closes the card sheet, which would cover this one. */
  closeCards(): void
}

export function createBatchSheet(client: BatchClient, { codes, showFaces, closeCards }: BatchDeps) {
  const { money, page } = client

  // A missing active flag counts as active, while gift cards need the setting to be exactly true.
  // The list is read from the current state at each call, so the button, the form and the submit
  // can see different items.
  function batchItems(): Item[] {
    const giftcards = client.state.settings.giftcards?.enabled === true
    return client.state.items.filter(
      (item) =>
        item.kind === 'value' &&
        item.active !== false &&
        isBearerValue(item) &&
        (giftcards || item.value?.type !== 'giftcard'),
    )
  }

  const accountMethod = () => chargingMethods(client.state)[0]

  function payerOptions(): Array<{ id: string; name: string }> {
    const { state } = client
    const { customerId, activeStore } = page
    // The accounts that pay for the current customer come first, as at the checkout.
    const customerPayers = customerId
      ? [...openCustomerFolios(state, customerId, activeStore).map(({ id }) => id), customerAccountId(customerId)]
      : []
    return openAccountOptions(state, '', [
      ...customerPayers,
      ...(state.accounts ?? []).filter(isOpenFolio).map(({ id }) => id),
    ])
  }

  const hasFreeAmount = (item: Item | undefined) => item?.value?.amountMode === 'free'
  // An empty field becomes NaN, because Number('') would be 0 and look like a typed value; NaN
  // then fails the integer check in issueCards.
  const typedAmount = (form: HTMLFormElement) => Number(formText(form, 'batchAmount') || Number.NaN)
  // Searches the issuable items only, so one that was switched off while the form was open is not
  // found and issueCards refuses it.
  const chosenItem = (form: HTMLFormElement) => findById(batchItems(), formText(form, 'batchItem'))
  const typedCount = (form: HTMLFormElement) => Number(formText(form, 'batchCount') || Number.NaN)

  const totalRow = (amount: number) => summaryRow(t('prepaid.batch.total'), money(amount), 'total')

  /** Shows the total while the form is filled in. */
  function updateTotal(field: Element): void {
    const form = field.closest('form')
    if (!form) return
    const item = chosenItem(form)
    const amountField = form.querySelector<HTMLElement>('[data-batch-amount]')
    if (amountField) amountField.hidden = !hasFreeAmount(item)
    const price = hasFreeAmount(item) ? typedAmount(form) || 0 : (item?.price ?? 0)
    const totalElement = form.querySelector('[data-batch-total]')
    // Half-typed counts give a total too: at a price of 50000, a count of 2.7 shows 100000, and an
    // empty or negative count shows 0.
    if (totalElement) fill(totalElement, totalRow(price * Math.max(0, Math.floor(typedCount(form) || 0))))
  }

  /** Leaves out codes that a card already has. */
  function newCodes(count: number): string[] {
    // A set, so a code drawn twice counts once and the loop runs until there are count different
    // codes.
    const codes = new Set<string>()
    while (codes.size < count) {
      const code = randomCode()
      if (!resolveCard(client.state, code)) codes.add(code)
    }
    return [...codes]
  }

  async function issueCards(form: HTMLFormElement): Promise<void> {
    const [item, count, payerId] = [chosenItem(form), typedCount(form), formText(form, 'batchAccount')]
    if (!item) throw new Error(t('prepaid.batch.noItem'))
    // The field limits are repeated here, and this must pass before newCodes runs, whose loop goes
    // on until it has that many codes.
    if (!Number.isInteger(count) || count < 1 || count > BATCH_MAX) {
      throw new Error(t('prepaid.batch.countInvalid', { max: BATCH_MAX }))
    }
    const price = hasFreeAmount(item) ? typedAmount(form) : item.price
    const { min = 1, max = Number.MAX_SAFE_INTEGER } = item.value ?? {}
    // A free amount must be a whole number within the item's range; without limits, it is from 1
    // to the largest safe integer.
    if (hasFreeAmount(item) && (!Number.isInteger(price) || price < min || price > max)) {
      throw new Error(t('error.VALUE_AMOUNT_OUT_OF_RANGE'))
    }
    const cardCodes = newCodes(count)
    const refs = cardCodes.map((code) => cardCodeFor(client.state, code))
    // If this rejects, nothing below runs: no code is kept and no card is shown. The price is sent
    // only for a free amount.
    await client.command('prepaid.batch', {
      id: client.uid(),
      itemId: item.id,
      accountId: payerId,
      codes: refs,
      ...(hasFreeAmount(item) && { price }),
      methodId: accountMethod()?.id ?? null,
      storeId: page.activeStore,
      // No money comes in, so no shift has to be open.
      shiftId: client.currentShift()?.id ?? null,
    })
    // refs and cardCodes have the same order, so the index pairs each reference with its code.
    for (const [index, ref] of refs.entries()) codes.set(ref, cardCodes[index] ?? '')
    const account = accountTitle(client.state, payerId) || payerId
    // Closes the form first, because showFaces opens a modal of its own.
    client.closeModal()
    client.render()
    const help = t('prepaid.batch.codesHelp', { count, account, amount: money(price * count) })
    showFaces(
      t('prepaid.batch.codesTitle'),
      help,
      cardCodes.map((code) => ({ code, amount: price })),
    )
  }

  /** Opens the sheet that issues a batch. */
  function openBatch(): void {
    if (!client.can('sale.complete')) return
    closeCards()
    const [items, payers] = [batchItems(), payerOptions()]
    const [first] = items
    if (!first) throw new Error(t('prepaid.batch.noItem'))
    if (!accountMethod()) throw new Error(t('prepaid.batch.noMethod'))
    if (!payers.length) throw new Error(t('prepaid.batch.noAccount'))
    const options = items.map((item) => {
      return {
        id: item.id,
        name: `${item.name} · ${hasFreeAmount(item) ? t('prepaid.item.freeShort') : money(item.price)}`,
      }
    })
    const item = field('batchItem', t('prepaid.batch.item'), first.id, 'select', { full: true, options })
    const help = t('prepaid.batch.countHelp', { max: BATCH_MAX })
    const countOptions = { full: true, required: true, min: 1, max: BATCH_MAX, step: 1, help }
    const count = field('batchCount', t('prepaid.batch.count'), 1, 'number', countOptions)
    const amount = field('batchAmount', t('prepaid.amount'), '', 'number', { full: true, money: true, min: 1 })
    const accountOptions = { full: true, options: payers }
    const account = field('batchAccount', t('prepaid.batch.account'), payers[0]?.id, 'select', accountOptions)
    // The count starts at 1, so the first total is the price of one card, or 0 while a free amount
    // is empty.
    const total = totalRow(hasFreeAmount(first) ? 0 : first.price)
    const body = html`<p class="muted">${t('prepaid.batch.help')}</p>${item}${count}<div data-batch-amount ${!hasFreeAmount(first) && html`hidden`}>${amount}</div>${account}<div data-batch-total>${total}</div>`
    // Every field name starts with batch, so one selector covers them all.
    const listeners: readonly SheetListener[] = [{ on: '[name^="batch"]', run: updateTotal }]
    client.showModal(t('prepaid.batch.title'), body, issueCards, {
      cta: true,
      submit: t('common.save'),
      name: 'prepaid-batch',
      input: listeners,
      change: listeners,
    })
  }

  const actions: ActionTable = { 'card-batch': openBatch }
  /** Hidden if there is nothing to issue, or no method to charge it with. */
  const button = (): Content =>
    batchItems().length > 0 &&
    accountMethod() !== undefined &&
    textButton(t('prepaid.batch.title'), 'card-batch', { icon: 'plus' })
  return { button, actions }
}
