import { modifierProblems } from '../../shared/catalogue/modifiers.ts'
import { MAX_MONEY, MAX_QUANTITY } from '../../shared/core/validate.ts'
import { lineAmount } from '../../shared/receipts/charges.ts'
import { isFirm, isLimitReached, type SellingLimit } from '../../shared/sale/limits.ts'
import { findUnpricedLine, lacksPrice } from '../../shared/sale/open-price.ts'
import type { BasketLine } from '../../shared/sale/rows.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { itemHasVariants } from '../../shared/stock/ledger.ts'
import type { Client, OpensSheets, SheetOptions } from '../client/client.ts'
import { formatNumber, t } from '../i18n.ts'
import { FieldRefused } from '../shell/form-check.ts'
import { field, numberInput } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { nameAmount } from '../ui/submit-amount.ts'
import type { Basket } from './basket.ts'
import { leadToChoice, mountMenu, mountSheet, moveOn } from './choice-sync.ts'
import { chip, groupsHtml, missingText, readChosen } from './choices.ts'
import { type createDiscounts, discountAmount, isNothing, isTooMuch, typedDiscount } from './discounts.ts'
import { limitWords } from './limit-words.ts'
import { type LineExtrasContext, lineExtrasHtml, readLineExtras, readMenu } from './set-menu.ts'
import { mountStepper } from './stepper.ts'
import { negotiableFloor } from './tiles.ts'

/** One line of the basket: what is chosen, how many, at which price, and what the kitchen should know. */

const MAX_NOTE = 300

interface LineEditorDeps extends Basket, Pick<ReturnType<typeof createDiscounts>, 'discountFields' | 'discountValue'> {
  itemVisual(item: Item): Content
  priceLabel(item: Item): Content
}

type LineEditorClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'uid' | OpensSheets>

const sheetForm = () => globalThis.document?.querySelector<HTMLFormElement>('#modal-form') ?? null

/** A new line has no place in the basket yet. */
type Place = number | null

export function createTicketOps(client: LineEditorClient, deps: LineEditorDeps) {
  const { money } = client

  // ---------- the sheet ----------

  function variantChoices(
    item: Item,
    { current, checked }: { current?: string | null | undefined; checked?: string | null | undefined } = {},
  ): Markup {
    const rows = deps.variantRows(item, current ?? null)
    if (!rows.length) return notice(t('till.noVariant'), 'warn')
    const choices = rows.map((row) =>
      chip({
        type: 'radio',
        name: 'variantId',
        value: row.v.id,
        checked: row.v.id === checked,
        // The one asked for stays open: the stock check says what is wrong with it.
        disabled: row.out && row.v.id !== checked,
        required: true,
        label: deps.variantFace(item, row),
      }),
    )
    return html`<div class="choice-row variants" role="radiogroup" aria-label="${t('common.variant')}">${choices}</div>`
  }

  function quantityField(item: Item, quantity: number): Markup {
    const label = t(item.soldByWeight ? 'line.quantityWeight' : 'common.quantity')
    const least = item.soldByWeight ? 0.001 : 1
    // A barcode scanned into this field is no quantity: one line that can't be priced takes the total from the basket.
    const limits = { min: least, max: MAX_QUANTITY, step: least, required: true }
    const own = {
      name: 'quantity',
      'aria-label': label,
      inputmode: item.soldByWeight ? 'decimal' : 'numeric',
      ...limits,
    }
    const unit = item.soldByWeight && item.unit && html`<span class="quantity-unit">${item.unit}</span>`
    const button = (step: number) =>
      html`<button type="button" data-step="${step}" aria-label="${t(step < 0 ? 'pos.decrease' : 'pos.increase')}">${uiIcon(step < 0 ? 'minus' : 'plus')}</button>`
    return html`<span class="stepper line-quantity-field">${button(-1)}<span class="quantity-number">${numberInput({ value: quantity, own })}</span>${unit}${button(1)}</span>`
  }

  function summary(item: Item, quantity: number): Markup {
    const slot = deps.stockSlot(item.id)
    const stock = slot && html`<small>${t('line.inStock', { count: formatNumber(slot.stock) })}</small>`
    return html`<div class="line-summary"><span class="line-visual" aria-hidden="true">${deps.itemVisual(item)}</span>
      <span class="line-about"><span class="visually-hidden">${item.name}</span><b class="amount">${deps.priceLabel(item)}</b>${stock}</span>${quantityField(item, quantity)}</div>`
  }

  const freePrice = (item: Item): boolean => Boolean(item.variablePrice) && deps.canPrice()

  const floorOf = (item: Item, variantId?: string | null): number | null =>
    item.variablePrice || !item.negotiable ? null : negotiableFloor(item, deps.lineListPrice(item, variantId))

  /** Why a choice can't be had here and now. */
  function refusals(place: Place): Pick<LineExtrasContext, 'blocked' | 'optionOut'> {
    const around = deps.limitsBeside(place)
    const words = (limits: readonly SellingLimit[]) => limitWords(client.state, limits.find(isLimitReached))
    return {
      blocked(item, variant) {
        // A choice from before the item came in sizes names none of them: no cook knows which to make.
        const unsized = !variant && itemHasVariants(item)
        if (item.active === false || variant?.active === false || unsized) return t('menu.unavailable')
        return words(around.line({ itemId: item.id, variantId: variant?.id ?? null, quantity: 1 }))
      },
      optionOut: (item, option) => words(around.option(item, option)),
    }
  }

  const lineExtrasCtx = (line: Partial<BasketLine>, place: Place): LineExtrasContext => ({
    money,
    itemOf: deps.basketItem,
    groupsOf: deps.optionGroups,
    ...refusals(place),
    floorOf: (item) => floorOf(item, line.variantId),
  })

  function body(item: Item, line: Partial<BasketLine>, place: Place): Markup {
    const { discount, note, variantId } = line
    const context = lineExtrasCtx(line, place)
    // An open price that starts at nothing is left to type: one tap must not give the item away.
    const price =
      freePrice(item) &&
      field('price', t('line.freePrice'), line.price ?? (item.price || ''), 'number', {
        full: true,
        min: 0,
        max: MAX_MONEY,
        step: 1,
        required: true,
      })
    const variants =
      item.variants?.length &&
      html`<div class="field full"><label class="choice-title">${t('common.variant')}</label>${variantChoices(item, { current: variantId, checked: variantId })}</div>`
    const comp = typeof discount === 'object' && discount?.comp
    const more = Boolean(note || comp || discountAmount(discount))
    const fields = deps.discountFields('discountType', 'discount', discount, t('line.discountType'), t('line.discount'))
    const words = field('note', t('line.note'), note, 'text', {
      full: true,
      attrs: { maxlength: MAX_NOTE, autocomplete: 'off' },
    })
    return html`${summary(item, line.quantity ?? 1)}${price}${variants || null}${groupsHtml(
      deps.optionGroups(item),
      line.modifierIds,
      { money, out: (option) => context.optionOut(item, option) },
    )}${lineExtrasHtml(item, line, context)}
    <details class="fold" ${more && html`open`}><summary>${t('options.more')}${uiIcon('expand')}</summary><div class="form-grid">${words}${fields}</div></details>${
      place !== null &&
      textButton(t('till.removeLine'), 'remove-line', {
        id: place,
        danger: true,
        icon: 'trash',
        className: 'line-remove',
      })
    }`
  }

  // ---------- what it comes to ----------

  /** The amount the basket will show for this line: with what stands there, its price may be that of a larger quantity. */
  function amountOf(line: BasketLine, place: Place): number {
    const { basket, ordering } = client.page
    // What was ordered for another day keeps its price beside any other dish.
    const others = ordering ? [] : basket
    const at = ordering ? 0 : (place ?? 0)
    const lines = others.toSpliced(at, place === null ? 0 : 1, line)
    const payload = { ...deps.salePayload(lines), discount: 0, redeemedPoints: 0 }
    const priced = deps.tried(payload).lines[at]
    return priced ? lineAmount(priced) : 0
  }

  /** The line as the form stands, complete or not. */
  function draft(form: HTMLFormElement, item: Item, previous: Partial<BasketLine>): BasketLine {
    const values = formValues(form)
    const choices = readMenu(form, item)
    const agreed = Number(values.negotiatedPrice)
    const discount = typedDiscount(values, 'discountType', 'discount')
    const { negotiatedPrice: _, ...kept } = previous
    return {
      ...kept,
      itemId: item.id,
      quantity: Number(values.quantity),
      variantId: String(values.variantId || '') || null,
      modifierIds: readChosen(form),
      discount: discount.comp ? { ...discount, name: '-' } : discount,
      ...(values.price !== undefined && { price: values.price === '' ? Number.NaN : Number(values.price) }),
      ...(item.menu && { choices }),
      ...(agreed > 0 && { negotiatedPrice: agreed }),
    }
  }

  function showAmount(form: HTMLFormElement, item: Item, previous: Partial<BasketLine>, place: Place): void {
    try {
      const line = draft(form, item, previous)
      nameAmount(form, lacksPrice(item, line) ? '' : money(amountOf(line, place)))
    } catch {
      // What is not complete yet has no price.
      nameAmount(form, '')
    }
  }

  /** The lowest price goes with the variant: another one has another floor. */
  function syncFloor(form: HTMLFormElement, item: Item, variantId: string): void {
    const agreed = form.querySelector<HTMLInputElement>('[name="negotiatedPrice"]')
    const floor = agreed && floorOf(item, variantId)
    if (!agreed || floor === null) return
    agreed.min = String(floor)
    const help = form.querySelector('#field-negotiatedPrice-help')
    if (help) help.textContent = t('price.negoFloor', { amount: money(floor) })
  }

  function mount(form: HTMLFormElement, item: Item, line: Partial<BasketLine>, place: Place): void {
    const variantNow = () => formText(form, 'variantId') || line.variantId
    mountSheet(form, deps.optionGroups(item))
    mountMenu(form, item, { itemOf: deps.basketItem, state: deps.catalogState() })
    mountStepper(form, {
      limit: () => deps.stockRoom(item.id, variantNow(), place),
      onLimit: () => deps.refuseStock(item, variantNow()),
    })

    form.addEventListener('submit', () => leadToChoice(form))

    const isBox = (input: HTMLInputElement) => input.type === 'checkbox' || input.type === 'radio'
    form.addEventListener('input', ({ target }) => {
      // A box is settled by its change event, which follows.
      if (!isBox(target as HTMLInputElement)) showAmount(form, item, line, place)
    })
    form.addEventListener('change', ({ target }) => {
      const input = target as HTMLInputElement
      if (input.name === 'variantId') {
        syncFloor(form, item, input.value)
        moveOn(form, input)
      }
      showAmount(form, item, line, place)
    })
    showAmount(form, item, line, place)
  }

  // ---------- what it writes ----------

  function assertOptions(item: Item, modifierIds: readonly string[]): void {
    if (!modifierProblems(deps.catalogState(), item, modifierIds).length) return
    throw new Error(missingText(deps.optionGroups(item), modifierIds) || t('error.MODIFIER_LIMIT'))
  }

  function readLine(form: HTMLFormElement, item: Item, previous: Partial<BasketLine>): BasketLine {
    const values = formValues(form)
    const quantity = Number(values.quantity)
    if (!(quantity > 0)) throw new FieldRefused('quantity', t('line.quantityPositive'))
    const variantId = String(values.variantId || '') || null
    const modifierIds = readChosen(form)
    assertOptions(item, modifierIds)
    const discount = deps.discountValue(values, 'discountType', 'discount')
    if (isTooMuch(discount)) throw new FieldRefused('discount', t('line.discountMax'))

    const { negotiatedPrice, ...extras } = readLineExtras(form, item, {
      itemOf: deps.basketItem,
      state: deps.catalogState(),
      listPrice: deps.lineListPrice(item, variantId),
      floor: floorOf(item, variantId),
    })
    const { negotiatedPrice: earlier, discount: _, ...kept } = previous
    const agreed = 'negotiatedPrice' in values ? negotiatedPrice : earlier
    return {
      ...kept,
      id: previous.id ?? client.uid(),
      itemId: item.id,
      quantity,
      variantId,
      modifierIds,
      ...(!isNothing(discount) && { discount }),
      note: String(values.note ?? ''),
      ...(freePrice(item) && { price: Number(values.price) }),
      ...extras,
      ...(agreed !== undefined && { negotiatedPrice: agreed }),
    }
  }

  /** `then` goes on with the basket, once the line is in it. */
  function editLine(
    place: Place,
    itemId?: string | null,
    preset: Partial<BasketLine> = {},
    then: () => unknown = () => undefined,
  ): void {
    const { page } = client
    if (place === null) deps.freezeCatalog()
    const line: Partial<BasketLine> = place === null ? { ...preset } : (page.basket[place] ?? {})
    const item = deps.basketItem(itemId || line.itemId || '')
    if (!item) throw new Error(t('line.notFound'))

    /** Where the line is by now: another window of this till may have sold it. */
    function placeNow(): Place {
      const at = place === null ? null : page.basket.indexOf(line as BasketLine)
      if (at === -1) throw new Error(t('sync.basketEnded'))
      return at
    }

    const save = (form: HTMLFormElement) => {
      const edited = readLine(form, item, line)
      const limit = deps.limitOn(edited, placeNow())
      if (limit && isFirm(limit)) throw new Error(deps.limitText(item, limit))
      if (!limit || !deps.waitsForManager(item, () => put(edited))) put(edited)
    }

    function put(edited: BasketLine): void {
      const at = placeNow()
      if (at === null) deps.freezeCatalog()
      deps.putLine(edited, at)
      client.closeModal()
      client.render()
      then()
    }
    const choosing = item.variants?.length || item.menu || deps.optionGroups(item).length
    // A line that a waiter ordered may lack its price, and nothing else.
    const isPriced = place !== null && !findUnpricedLine(deps.catalogState(), [line as BasketLine])
    const typed = isPriced || (place === null && item.soldByWeight) ? 'quantity' : freePrice(item) && 'price'
    const options: SheetOptions = {
      kind: 'sheet',
      cta: true,
      submit: t(place === null ? 'line.addToTicket' : 'line.update'),
      // Tapping through the sizes of a dish shows what they cost.
      ...(place === null && { safeToLeave: 'choices' }),
      // A keyboard that comes up by itself must not hide the choices.
      ...(typed && !choosing && { autofocus: `[name="${typed}"]` }),
    }
    client.showModal(item.name, body(item, line, place), save, options)
    const form = sheetForm()
    if (form) mount(form, item, line, place)
  }

  /** Asks for a price that a waiter couldn't name, and then goes on. True when it asked. */
  function needPrice(then: () => unknown): boolean {
    const { basket } = client.page
    const line = findUnpricedLine(deps.catalogState(), basket)
    if (!line) return false
    if (!deps.canPrice()) throw new Error(t('line.priceUnnamed', { item: deps.lineName(line) }))
    editLine(basket.indexOf(line), null, {}, then)
    return true
  }

  return { editLine, variantChoices, needPrice }
}
