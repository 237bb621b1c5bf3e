import { chargingMethods, isOpenFolio, openCustomerFolios } from '../../shared/accounts/folios.ts'
import { findById } from '../../shared/core/validate.ts'
import { BATCH_MAX } from '../../shared/prepaid/batch.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { cardCodeFor, resolveCard } from '../../shared/value/cards.ts'
import { accountTitle } from '../../shared/value/describe-move.ts'
import { isBearerValue } from '../../shared/value/value-items.ts'
import { otherAccounts } from '../accounts/account-words.ts'
import type { ActionTable, Client, OpensSheets, SheetListener } from '../client/client.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Content, fill, html } from '../ui/html.ts'
import { summaryRow, textButton } from '../ui/kit.ts'
import type { CardFaces } from './card-faces.ts'
import { drawCode } from './issue-sheet.ts'

/** Many cards of one kind, billed to one account: an agency, a company or a guest. */

type BatchClient = Pick<Client, 'state' | 'page' | 'money' | 'uid' | 'can' | 'command' | 'currentShift' | OpensSheets>

interface BatchDeps {
  codes: Map<string, string>
  showFaces: CardFaces['showFaces']
  /** The sheet that it is opened from lies over all others. */
  closeCards(): void
}

export function createBatchSheet(client: BatchClient, { codes, showFaces, closeCards }: BatchDeps) {
  const { money, page } = client

  function items(): Item[] {
    const giftcards = client.state.settings.giftcards?.enabled === true
    return client.state.items.filter(
      (item) =>
        item.kind === 'value' &&
        item.active !== false &&
        isBearerValue(item) &&
        (giftcards || item.value?.type !== 'giftcard'),
    )
  }

  const method = () => chargingMethods(client.state)[0]

  function accounts(): Array<{ id: string; name: string }> {
    const { state } = client
    const { customerId, activeStore } = page
    // Whoever pays for the customer comes first, as where they buy anything else.
    const theirs = customerId
      ? [...openCustomerFolios(state, customerId, activeStore).map(({ id }) => id), customerAccountId(customerId)]
      : []
    return otherAccounts(state, '', [...theirs, ...(state.accounts ?? []).filter(isOpenFolio).map(({ id }) => id)])
  }

  const isFree = (item: Item | undefined) => item?.value?.amountMode === 'free'
  const typedAmount = (form: HTMLFormElement) => Number(formText(form, 'batchAmount') || Number.NaN)
  const itemOf = (form: HTMLFormElement) => findById(items(), formText(form, 'batchItem'))
  const countOf = (form: HTMLFormElement) => Number(formText(form, 'batchCount') || Number.NaN)

  const total = (amount: number) => summaryRow(t('prepaid.batch.total'), money(amount), 'total')

  /** What the account is billed, while it is typed. */
  function paint(field: Element): void {
    const form = field.closest('form')
    if (!form) return
    const item = itemOf(form)
    const amount = form.querySelector<HTMLElement>('[data-batch-amount]')
    if (amount) amount.hidden = !isFree(item)
    const price = isFree(item) ? typedAmount(form) || 0 : (item?.price ?? 0)
    const billed = form.querySelector('[data-batch-total]')
    if (billed) fill(billed, total(price * Math.max(0, Math.floor(countOf(form) || 0))))
  }

  /** New codes, none of which names a card yet. */
  function drawCodes(count: number): string[] {
    const drawn = new Set<string>()
    while (drawn.size < count) {
      const code = drawCode()
      if (!resolveCard(client.state, code)) drawn.add(code)
    }
    return [...drawn]
  }

  async function issue(form: HTMLFormElement): Promise<void> {
    const [item, count, charged] = [itemOf(form), countOf(form), formText(form, 'batchAccount')]
    if (!item) throw new Error(t('prepaid.batch.noItem'))
    if (!Number.isInteger(count) || count < 1 || count > BATCH_MAX) {
      throw new Error(t('prepaid.batch.countInvalid', { max: BATCH_MAX }))
    }
    const price = isFree(item) ? typedAmount(form) : item.price
    const { min = 1, max = Number.MAX_SAFE_INTEGER } = item.value ?? {}
    if (isFree(item) && (!Number.isInteger(price) || price < min || price > max)) {
      throw new Error(t('error.VALUE_AMOUNT_OUT_OF_RANGE'))
    }
    const drawn = drawCodes(count)
    const refs = drawn.map((code) => cardCodeFor(client.state, code))
    await client.command('prepaid.batch', {
      id: client.uid(),
      itemId: item.id,
      accountId: charged,
      codes: refs,
      ...(isFree(item) && { price }),
      methodId: method()?.id ?? null,
      storeId: page.activeStore,
      // No money comes in: it may be done without a drawer.
      shiftId: client.currentShift()?.id ?? null,
    })
    for (const [index, ref] of refs.entries()) codes.set(ref, drawn[index] ?? '')
    const account = accountTitle(client.state, charged) || charged
    client.closeModal()
    client.render()
    const help = t('prepaid.batch.codesHelp', { count, account, amount: money(price * count) })
    showFaces(
      t('prepaid.batch.codesTitle'),
      help,
      drawn.map((code) => ({ code, amount: price })),
    )
  }

  function openBatch(): void {
    if (!client.can('sale.complete')) return
    closeCards()
    const [offered, payers] = [items(), accounts()]
    const [first] = offered
    if (!first) throw new Error(t('prepaid.batch.noItem'))
    if (!method()) throw new Error(t('prepaid.batch.noMethod'))
    if (!payers.length) throw new Error(t('prepaid.batch.noAccount'))
    const options = offered.map((item) => {
      return { id: item.id, name: `${item.name} · ${isFree(item) ? t('prepaid.item.freeShort') : money(item.price)}` }
    })
    const item = field('batchItem', t('prepaid.batch.item'), first.id, 'select', { full: true, options })
    const help = t('prepaid.batch.countHelp', { max: BATCH_MAX })
    const whole = { full: true, required: true, min: 1, max: BATCH_MAX, step: 1, help }
    const count = field('batchCount', t('prepaid.batch.count'), 1, 'number', whole)
    const amount = field('batchAmount', t('prepaid.amount'), '', 'number', { full: true, money: true, min: 1 })
    const charged = { full: true, options: payers }
    const account = field('batchAccount', t('prepaid.batch.account'), payers[0]?.id, 'select', charged)
    const billed = total(isFree(first) ? 0 : first.price)
    const body = html`<p class="muted">${t('prepaid.batch.help')}</p>${item}${count}<div data-batch-amount ${!isFree(first) && html`hidden`}>${amount}</div>${account}<div data-batch-total>${billed}</div>`
    const follow: readonly SheetListener[] = [{ on: '[name^="batch"]', run: paint }]
    client.showModal(t('prepaid.batch.title'), body, issue, {
      cta: true,
      submit: t('common.save'),
      name: 'prepaid-batch',
      input: follow,
      change: follow,
    })
  }

  const actions: ActionTable = { 'card-batch': openBatch }
  /** Where there is something to issue, and a way to bill it. */
  const button = (): Content =>
    items().length > 0 && method() !== undefined && textButton(t('prepaid.batch.title'), 'card-batch', { icon: 'plus' })
  return { button, actions }
}
