/*
 * Shows a sheet for one basket line, new or existing, and writes the result back to the basket.
 * editLine finds the item and renders the form; if there is a document, mount adds the live
 * behaviour. While the form changes, draft reads it leniently to price the line for the submit
 * button. On saving, readLine reads it again strictly and throws at the first problem. The selling
 * limit is checked next, and saveLine then stores the line. An existing line's index is looked up
 * again before the check and before the write, as the basket may have changed.
 */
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
import { FieldError } from '../shell/form-check.ts'
import { field, numberInput } from '../ui/fields.ts'
import { formText, formValues } from '../ui/forms.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { setSubmitAmount } from '../ui/submit-amount.ts'
import type { Basket } from './basket.ts'
import { mountMenu, mountSheet, scrollToInvalidChoice, scrollToNextChoice } from './choice-sync.ts'
import { chip, groupsHtml, missingText, readChosen } from './choices.ts'
import { type createDiscounts, discountAmount, exceedsMaximum, isNoDiscount, typedDiscount } from './discounts.ts'
import { limitReasonText } from './limit-words.ts'
import { type LineExtrasContext, lineExtrasHtml, readLineExtras, readMenu } from './set-menu.ts'
import { mountStepper } from './stepper.ts'
import { negotiableFloor } from './tiles.ts'

/** Edits one line of the basket: options, quantity, price and note. */

const MAX_NOTE = 300

interface LineEditorDeps extends Basket, Pick<ReturnType<typeof createDiscounts>, 'discountFields' | 'discountValue'> {
  itemVisual(item: Item): Content
  priceLabel(item: Item): Content
}

type LineEditorClient = Pick<Client, 'state' | 'page' | 'money' | 'uid' | OpensSheets>

/**
 * Null where there is no document, as in tests. editLine then skips mount, and the sheet works
 * through its submit handler alone.
 */
const sheetForm = () => globalThis.document?.querySelector<HTMLFormElement>('#modal-form') ?? null

/** Null for a new line. */
type Place = number | null

/** The sheet that edits a line. */
export function createTicketOps(client: LineEditorClient, deps: LineEditorDeps) {
  const { money } = client

  // ---------- the sheet ----------

  function variantChoices(
    item: Item,
    { current, checked }: { current?: string | null | undefined; checked?: string | null | undefined } = {},
  ): Markup {
    // `current` only goes into the lookup of rows, while `checked` decides which chip is ticked
    // and kept enabled. They are separate, so a caller can give one without the other.
    const rows = deps.variantRows(item, current ?? null)
    if (!rows.length) return notice(t('till.noVariant'), 'warn')
    const choices = rows.map((row) =>
      chip({
        type: 'radio',
        name: 'variantId',
        value: row.v.id,
        checked: row.v.id === checked,
        // The checked one stays enabled: the stock check explains what is wrong.
        disabled: row.out && row.v.id !== checked,
        required: true,
        label: deps.variantFace(item, row),
      }),
    )
    return html`<div class="choice-row variants" role="radiogroup" aria-label="${t('common.variant')}">${choices}</div>`
  }

  function quantityField(item: Item, quantity: number): Markup {
    const label = t(item.soldByWeight ? 'line.quantityWeight' : 'common.quantity')
    // Serves as both minimum and step. Counted items therefore allow 1, 2, 3 and refuse 1.5, while
    // weighed ones go down to 0.001.
    const smallest = item.soldByWeight ? 0.001 : 1
    // Limited, because a scanned barcode would be a quantity that can't be priced.
    const limits = { min: smallest, max: MAX_QUANTITY, step: smallest, required: true }
    const ownAttrs = {
      name: 'quantity',
      'aria-label': label,
      inputmode: item.soldByWeight ? 'decimal' : 'numeric',
      ...limits,
    }
    const unit = item.soldByWeight && item.unit && html`<span class="quantity-unit">${item.unit}</span>`
    // The explicit button type matters: inside a form, a button without it would submit the sheet
    // on each tap.
    const button = (step: number) =>
      html`<button type="button" data-step="${step}" aria-label="${t(step < 0 ? 'pos.decrease' : 'pos.increase')}">${uiIcon(step < 0 ? 'minus' : 'plus')}</button>`
    return html`<span class="stepper line-quantity-field">${button(-1)}<span class="quantity-number">${numberInput({ value: quantity, ownAttrs })}</span>${unit}${button(1)}</span>`
  }

  function lineHeader(item: Item, quantity: number): Markup {
    // The slot is tested and not its number, so a stock of 0 is still shown, and an item without a
    // slot shows no count.
    const slot = deps.stockSlot(item.id)
    const stock = slot && html`<small>${t('line.inStock', { count: formatNumber(slot.stock) })}</small>`
    return html`<div class="line-summary"><span class="line-visual" aria-hidden="true">${deps.itemVisual(item)}</span>
      <span class="line-about"><span class="visually-hidden">${item.name}</span><b class="amount">${deps.priceLabel(item)}</b>${stock}</span>${quantityField(item, quantity)}</div>`
  }

  // Decides both whether body shows the price field and whether readLine takes a price from the
  // form. The two must agree: a line saved without the field would otherwise get NaN as its price.
  const canTypePrice = (item: Item): boolean => Boolean(item.variablePrice) && deps.canPrice()

  // Null means that no lower bound applies, because the price is typed freely or isn't negotiable.
  // If an item is marked as both, the free price wins.
  const priceFloor = (item: Item, variantId?: string | null): number | null =>
    item.variablePrice || !item.negotiable ? null : negotiableFloor(item, deps.lineListPrice(item, variantId))

  function unavailableTexts(place: Place): Pick<LineExtrasContext, 'blockedReason' | 'optionOutReason'> {
    const sellingLimits = deps.limitsBeside(place)
    // An empty text means that the choice is available: `find` gives undefined if no limit is
    // reached, and limitReasonText turns that into ''. If several are reached, the first one is
    // named.
    const reasonText = (limits: readonly SellingLimit[]) => limitReasonText(client.state, limits.find(isLimitReached))
    return {
      blockedReason(item, variant) {
        // A choice from before the item had sizes doesn't say which one to make.
        const unsized = !variant && itemHasVariants(item)
        if (item.active === false || variant?.active === false || unsized) return t('menu.unavailable')
        // Asks about a single unit, whatever quantity the line has.
        return reasonText(sellingLimits.line({ itemId: item.id, variantId: variant?.id ?? null, quantity: 1 }))
      },
      optionOutReason: (item, option) => reasonText(sellingLimits.option(item, option)),
    }
  }

  const lineExtrasCtx = (line: Partial<BasketLine>, place: Place): LineExtrasContext => ({
    money,
    itemOf: deps.basketItem,
    groupsOf: deps.optionGroups,
    ...unavailableTexts(place),
    // Uses the variant that the line had when the sheet was rendered. updateFloor corrects the
    // field when another variant is picked.
    floorOf: (item) => priceFloor(item, line.variantId),
  })

  function body(item: Item, line: Partial<BasketLine>, place: Place): Markup {
    const { discount, note, variantId } = line
    const context = lineExtrasCtx(line, place)
    // Empty instead of 0, so that one tap doesn't give the item away.
    const price =
      canTypePrice(item) &&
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
    // The details start unfolded if a note, a comp or a discount is already set, so that it isn't
    // overlooked.
    const hasDetails = Boolean(note || comp || discountAmount(discount))
    const fields = deps.discountFields('discountType', 'discount', discount, t('line.discountType'), t('line.discount'))
    const noteField = field('note', t('line.note'), note, 'text', {
      full: true,
      attrs: { maxlength: MAX_NOTE, autocomplete: 'off' },
    })
    // The remove button compares `place` with null and doesn't test it for truth, since place 0 is
    // the first line and must be removable too.
    return html`${lineHeader(item, line.quantity ?? 1)}${price}${variants || null}${groupsHtml(
      deps.optionGroups(item),
      line.modifierIds,
      { money, outReason: (option) => context.optionOutReason(item, option) },
    )}${lineExtrasHtml(item, line, context)}
    <details class="fold" ${hasDetails && html`open`}><summary>${t('options.more')}${uiIcon('expand')}</summary><div class="form-grid">${noteField}${fields}</div></details>${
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

  /** Priced together with the other lines, since prices may depend on the total quantity. */
  function amountInBasket(line: BasketLine, place: Place): number {
    const { basket, ordering } = client.page
    // Preordered items are priced on their own.
    const others = ordering ? [] : basket
    const index = ordering ? 0 : (place ?? 0)
    // Works on a copy, so the basket stays as it is. With place 2 the draft replaces that line;
    // with null it is inserted at index 0 and nothing is dropped. The result is read at the same
    // index, which relies on priceSale keeping the order of the lines.
    const lines = others.toSpliced(index, place === null ? 0 : 1, line)
    // The discount and the points of the whole ticket are set to 0, so that the button shows the
    // amount for this line without them.
    const payload = { ...deps.salePayload(lines), discount: 0, redeemedPoints: 0 }
    const priced = deps.priceSale(payload).lines[index]
    return priced ? lineAmount(priced) : 0
  }

  /** The form's current line, possibly incomplete. */
  function draft(form: HTMLFormElement, item: Item, previous: Partial<BasketLine>): BasketLine {
    const values = formValues(form)
    const choices = readMenu(form, item)
    const agreedPrice = Number(values.negotiatedPrice)
    const discount = typedDiscount(values, 'discountType', 'discount')
    // Leaves out the earlier negotiated price, so that emptying its field doesn't bring it back.
    // It is added below only if the form has a number above 0.
    const { negotiatedPrice: _, ...previousFields } = previous
    // An emptied price becomes NaN because Number('') would be 0 and make the line look free. A
    // price field that isn't in the form leaves the earlier price in place. The name '-' given to
    // a comp serves this draft only; the saved discount comes from discountValue.
    return {
      ...previousFields,
      itemId: item.id,
      quantity: Number(values.quantity),
      variantId: String(values.variantId || '') || null,
      modifierIds: readChosen(form),
      discount: discount.comp ? { ...discount, name: '-' } : discount,
      ...(values.price !== undefined && { price: values.price === '' ? Number.NaN : Number(values.price) }),
      ...(item.menu && { choices }),
      ...(agreedPrice > 0 && { negotiatedPrice: agreedPrice }),
    }
  }

  // Clears the amount if the price is missing or the pricing throws, so the button doesn't keep
  // showing a figure from an earlier state of the form.
  function showAmount(form: HTMLFormElement, item: Item, previous: Partial<BasketLine>, place: Place): void {
    try {
      const line = draft(form, item, previous)
      setSubmitAmount(form, lacksPrice(item, line) ? '' : money(amountInBasket(line, place)))
    } catch {
      // An incomplete line has no price.
      setSubmitAmount(form, '')
    }
  }

  /** The lowest negotiable price depends on the variant. */
  function updateFloor(form: HTMLFormElement, item: Item, variantId: string): void {
    const priceField = form.querySelector<HTMLInputElement>('[name="negotiatedPrice"]')
    const floor = priceField && priceFloor(item, variantId)
    // The floor is compared with null, so a floor of 0 would still be written to the field.
    if (!priceField || floor === null) return
    priceField.min = String(floor)
    const help = form.querySelector('#field-negotiatedPrice-help')
    if (help) help.textContent = t('price.negoFloor', { amount: money(floor) })
  }

  function mount(form: HTMLFormElement, item: Item, line: Partial<BasketLine>, place: Place): void {
    // A function and not a value, because the variant can change while the sheet is open. Until
    // one is picked, the line's own variant counts.
    const currentVariant = () => formText(form, 'variantId') || line.variantId
    mountSheet(form, deps.optionGroups(item))
    mountMenu(form, item, { itemOf: deps.basketItem, state: deps.catalogState() })
    mountStepper(form, {
      limit: () => deps.stockRoom(item.id, currentVariant(), place),
      onLimit: () => deps.refuseStock(item, currentVariant()),
    })

    form.addEventListener('submit', () => scrollToInvalidChoice(form))

    const isChoiceBox = (input: HTMLInputElement) => input.type === 'checkbox' || input.type === 'radio'
    form.addEventListener('input', ({ target }) => {
      // Boxes also fire a change event, handled below.
      if (!isChoiceBox(target as HTMLInputElement)) showAmount(form, item, line, place)
    })
    // Boxes get their new amount only here. For typed fields this repeats what the input event
    // already showed.
    form.addEventListener('change', ({ target }) => {
      const input = target as HTMLInputElement
      if (input.name === 'variantId') {
        updateFloor(form, item, input.value)
        scrollToNextChoice(form, input)
      }
      showAmount(form, item, line, place)
    })
    // Runs once at the start, so that the button has an amount before anything is changed.
    showAmount(form, item, line, place)
  }

  // ---------- what it writes ----------

  function assertOptions(item: Item, modifierIds: readonly string[]): void {
    if (!modifierProblems(deps.catalogState(), item, modifierIds).length) return
    // Missing choices are named, as in “Still to choose: Milk”. If missingText finds none, the
    // problem is of another kind and the general message is used.
    throw new Error(missingText(deps.optionGroups(item), modifierIds) || t('error.MODIFIER_LIMIT'))
  }

  // Returns a complete line or throws, checking the quantity first, then the options, the discount
  // and the extras. It doesn't write to the basket itself, so after an error the sheet can be
  // corrected and submitted again.
  function readLine(form: HTMLFormElement, item: Item, previous: Partial<BasketLine>): BasketLine {
    const values = formValues(form)
    const quantity = Number(values.quantity)
    // Written as a negation so that NaN is refused too; `quantity <= 0` would be false for it and
    // let it pass.
    if (!(quantity > 0)) throw new FieldError('quantity', t('line.quantityPositive'))
    const variantId = String(values.variantId || '') || null
    const modifierIds = readChosen(form)
    assertOptions(item, modifierIds)
    const discount = deps.discountValue(values, 'discountType', 'discount')
    if (exceedsMaximum(discount)) throw new FieldError('discount', t('line.discountMax'))

    // The list price and the floor belong to the variant now in the form, not to the one the line
    // had before.
    const { negotiatedPrice, ...extras } = readLineExtras(form, item, {
      itemOf: deps.basketItem,
      state: deps.catalogState(),
      listPrice: deps.lineListPrice(item, variantId),
      floor: priceFloor(item, variantId),
    })
    // The earlier discount is taken out, so clearing the field really removes it. The earlier
    // price stays in, which keeps it on the line for someone who may not type prices.
    const { negotiatedPrice: earlier, discount: _, ...previousFields } = previous
    // Asks whether the form had the field, not whether it was filled in. If it did, the form's
    // result counts, even if that is undefined; if not, the price agreed earlier is kept.
    const agreed = 'negotiatedPrice' in values ? negotiatedPrice : earlier
    // Later fields overwrite earlier ones, so whatever the form doesn't cover survives from the
    // previous line. An existing line also keeps its id, and only a line without one gets a new
    // id.
    return {
      ...previousFields,
      id: previous.id ?? client.uid(),
      itemId: item.id,
      quantity,
      variantId,
      modifierIds,
      ...(!isNoDiscount(discount) && { discount }),
      note: String(values.note ?? ''),
      ...(canTypePrice(item) && { price: Number(values.price) }),
      ...extras,
      ...(agreed !== undefined && { negotiatedPrice: agreed }),
    }
  }

  /**
   * Opens the sheet that edits a line, or a new one if `place` is null. `afterSave` runs once the line is in the
   * basket.
   */
  function editLine(
    place: Place,
    itemId?: string | null,
    preset: Partial<BasketLine> = {},
    afterSave: () => unknown = () => undefined,
  ): void {
    const { page } = client
    // Comes before the item is looked up, so that the prices shown for a new line can't change
    // while the sheet is open.
    if (place === null) deps.freezeCatalog()
    // For an existing line this is the basket's own object and must not be copied, because
    // currentPlace finds it by identity. A place without a line gives an empty object, which ends
    // in the error below unless an itemId was passed.
    const line: Partial<BasketLine> = place === null ? { ...preset } : (page.basket[place] ?? {})
    const item = deps.basketItem(itemId || line.itemId || '')
    if (!item) throw new Error(t('line.notFound'))

    /**
     * Returns the line's current index, or null for a new line. Throws if another window of this till has sold the
     * line.
     */
    function currentPlace(): Place {
      // Finds the line even if others were added or removed before it: one opened at place 1 is
      // found at 0 once the first line is gone. An equal copy in its place would count as missing.
      const index = place === null ? null : page.basket.indexOf(line as BasketLine)
      if (index === -1) throw new Error(t('sync.basketEnded'))
      return index
    }

    const save = (form: HTMLFormElement) => {
      const edited = readLine(form, item, line)
      const limit = deps.exceededLimit(edited, currentPlace())
      if (limit && isFirm(limit)) throw new Error(deps.limitText(item, limit))
      // Without a limit the line is saved at once. If askManagerOnce returns true, its callback
      // takes over and saves later; if it returns false, the line is saved here.
      if (!limit || !deps.askManagerOnce(item, () => saveLine(edited))) saveLine(edited)
    }

    function saveLine(edited: BasketLine): void {
      // Looked up again, because a manager's approval can come long after the check in save, and
      // the basket may have been sold meanwhile.
      const index = currentPlace()
      if (index === null) deps.freezeCatalog()
      deps.putLine(edited, index)
      // Closing has to come before afterSave, which may open the next sheet, as it does when
      // several prices are missing. The other way round, that new sheet would be closed at once.
      client.closeModal()
      client.render()
      afterSave()
    }
    const hasChoices = item.variants?.length || item.menu || deps.optionGroups(item).length
    // A line that a waiter ordered may lack only its price.
    const isPriced = place !== null && !findUnpricedLine(deps.catalogState(), [line as BasketLine])
    // A priced line in the basket and a new weighed item start at the quantity. Otherwise an item
    // with an open price starts at the price, if it may be typed. A plain new item gets no focus.
    const firstField = isPriced || (place === null && item.soldByWeight) ? 'quantity' : canTypePrice(item) && 'price'
    const options: SheetOptions = {
      kind: 'sheet',
      cta: true,
      submit: t(place === null ? 'line.addToTicket' : 'line.update'),
      // Choices alone aren't worth a warning: guests ask what each size costs.
      ...(place === null && { safeToLeave: 'choices' }),
      // Don't let the screen keyboard cover the choices.
      ...(firstField && !hasChoices && { autofocus: `[name="${firstField}"]` }),
    }
    client.showModal(item.name, body(item, line, place), save, options)
    // Can only be looked up now, since showModal has to put the sheet on the page first.
    const form = sheetForm()
    if (form) mount(form, item, line, place)
  }

  /** Asks for a price that a waiter couldn't enter. Returns false if none is missing. */
  function needPrice(afterSave: () => unknown): boolean {
    const { basket } = client.page
    // Handles one line at a time. With two unpriced lines, afterSave has to call needPrice again
    // after the first save to reach the second.
    const line = findUnpricedLine(deps.catalogState(), basket)
    if (!line) return false
    // Throws instead of returning false, because false tells the caller that no price is missing
    // and the payment may go on.
    if (!deps.canPrice()) throw new Error(t('line.priceUnnamed', { item: deps.lineName(line) }))
    editLine(basket.indexOf(line), null, {}, afterSave)
    return true
  }

  return { editLine, variantChoices, needPrice }
}
