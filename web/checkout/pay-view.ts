import { showErrorInForm } from '../shell/form-check.ts'
import { type Layer, openLayer } from '../shell/layer.ts'
import { fill, type Markup } from '../ui/html.ts'
import { updateContent } from '../ui/update-element.ts'

interface PaintedState {
  row: number
  method: string
  /** Received payments, whose amounts are read-only. */
  receivedIds: readonly number[]
  isOver: boolean
}

/** Updates the payment sheet on the page. Writes only changes, and never into a field that is being edited. */
export function createPayView(page: Document) {
  const painted = new WeakMap<Element, string>()
  let qrisLayer: Layer | undefined
  const find = <E extends Element>(selector: string) => page.querySelector<E>(`#modal-root ${selector}`)
  const amountField = (id: number) => find<HTMLInputElement>(`#pay-amount-${id}`)
  const insert = (place: InsertPosition, selector: string, markup: Markup) =>
    find(selector)?.insertAdjacentHTML(place, markup.text)

  return {
    /** Adds a button to the sheet's head, and lines above its submit button. */
    addFrameParts(head: Markup, foot: Markup): void {
      insert('beforeend', '.modal-head', head)
      insert('afterbegin', '.modal-footer', foot)
      find('.modal-footer')?.prepend(...page.querySelectorAll('#modal-error'))
    },
    paint(parts: Readonly<Record<string, Markup>>, { row: active, method, receivedIds, isOver }: PaintedState): void {
      for (const [selector, markup] of Object.entries(parts)) {
        const place = find(selector)
        if (!place || painted.get(place) === markup.text) continue
        // The field is being edited, and already shows its new value.
        const typed = place.querySelector<HTMLInputElement>('input:focus')
        if (typed && markup.text.includes(`name="${typed.name}"`)) continue
        updateContent(place, markup)
        painted.set(place, markup.text)
      }
      const submit = find<HTMLButtonElement>('[type="submit"]')
      const blockedText = find('#pay-waits')?.textContent ?? ''
      // Left alone while the sale is being submitted, which disables the button too.
      if (submit && (blockedText || painted.get(submit))) submit.disabled = blockedText !== ''
      if (submit) painted.set(submit, blockedText)
      for (const row of page.querySelectorAll<HTMLElement>('#payment-rows .payment-row')) {
        row.classList.toggle('active', row.dataset.row === String(active))
        const amount = row.querySelector<HTMLInputElement>('[name="amount"]')
        if (amount) amount.readOnly = receivedIds.includes(Number(row.dataset.row))
      }
      for (const button of page.querySelectorAll<HTMLElement>('#modal-root .pay .method')) {
        const isChosen = button.dataset.id === method
        button.classList.toggle('active', isChosen)
        button.setAttribute('aria-pressed', String(isChosen))
      }
      // A bill that was paid elsewhere can't be split.
      for (const button of page.querySelectorAll<HTMLButtonElement>('#modal-root .pay-options > .ghost')) {
        button.disabled = isOver
      }
    },
    addRow(row: Markup): void {
      insert('beforeend', '#payment-rows', row)
      find('.payment-row:last-child')?.scrollIntoView({ block: 'nearest' })
    },
    /** Replaces all rows, after the bill was split. */
    setRows(rows: Markup): void {
      const place = find('#payment-rows')
      if (place) fill(place, rows)
    },
    removeRow: (id: number): void => find(`[data-row="${id}"]`)?.remove(),
    writeAmount(id: number, amount: number): void {
      const field = amountField(id)
      if (field && field.value !== String(amount)) field.value = String(amount)
    },
    focusAmount: (id: number): void => amountField(id)?.focus(),
    /** Focuses an amount, except on touch screens, where the keyboard would cover the sheet. */
    focusWithoutTouch(id: number): void {
      if (!page.defaultView?.matchMedia('(pointer: coarse)').matches) amountField(id)?.focus()
    },
    submit: (): void => find<HTMLFormElement>('#modal-form')?.requestSubmit(),
    openQris(screen: Markup): void {
      qrisLayer = openLayer(page, screen)
      // Focusing the switch below would scroll the code away.
      qrisLayer.root.querySelector<HTMLElement>('[data-back]')?.focus()
    },
    closeQris: (): void => qrisLayer?.close(),
    /** True while a code or a request to the card terminal is shown. */
    isCollecting: (): boolean => find('.qris-screen') !== null,
    /** The cashier's entries on the QRIS screen, or null if it isn't open. */
    qrisAnswer(): { verified: boolean; reference: string } | null {
      const verified = find<HTMLInputElement>('#qris-screen [name="qrisVerified"]')
      const reference = find<HTMLInputElement>('#qris-screen [name="qrisReference"]')
      return verified && reference && { verified: verified.checked, reference: reference.value }
    },
    showQrisRefusal(text: string): void {
      const place = find<HTMLElement>('#qris-error')
      if (!place) return
      place.hidden = false
      place.textContent = text
    },
    /** Shows a refusal in the open sheet. Returns false if no sheet is open. */
    showRefusal: (text: string): boolean => showErrorInForm(page, text),
  }
}

export type PayView = ReturnType<typeof createPayView>
