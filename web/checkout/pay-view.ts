import { showInForm } from '../shell/form-check.ts'
import { type Layer, openLayer } from '../shell/layer.ts'
import { fill, type Markup } from '../ui/html.ts'
import { updateContent } from '../ui/update-element.ts'

interface PaintedFor {
  row: number
  method: string
  /** Payments whose money is there: nobody changes them by hand. */
  taken: readonly number[]
  isOver: boolean
}

/** The page's side of the payment sheet. It writes only what changed, and never into a field that is being typed in. */
export function createPayView(page: Document) {
  const painted = new WeakMap<Element, string>()
  let code: Layer | undefined
  const find = <E extends Element>(selector: string) => page.querySelector<E>(`#modal-root ${selector}`)
  const amountField = (id: number) => find<HTMLInputElement>(`#pay-amount-${id}`)
  const insert = (place: InsertPosition, selector: string, markup: Markup) =>
    find(selector)?.insertAdjacentHTML(place, markup.text)

  return {
    /** What the frame of the sheet holds beside its body: a button in its head, lines over its submit, refusals among them. */
    frame(head: Markup, foot: Markup): void {
      insert('beforeend', '.modal-head', head)
      insert('afterbegin', '.modal-footer', foot)
      find('.modal-footer')?.prepend(...page.querySelectorAll('#modal-error'))
    },
    paint(parts: Readonly<Record<string, Markup>>, { row: active, method, taken, isOver }: PaintedFor): void {
      for (const [selector, markup] of Object.entries(parts)) {
        const place = find(selector)
        if (!place || painted.get(place) === markup.text) continue
        // Somebody is typing there: the field says already what they have typed.
        const typed = place.querySelector<HTMLInputElement>('input:focus')
        if (typed && markup.text.includes(`name="${typed.name}"`)) continue
        updateContent(place, markup)
        painted.set(place, markup.text)
      }
      const submit = find<HTMLButtonElement>('[type="submit"]')
      const waits = find('#pay-waits')?.textContent ?? ''
      // While the sale is being made, the button stays shut.
      if (submit && (waits || painted.get(submit))) submit.disabled = waits !== ''
      if (submit) painted.set(submit, waits)
      for (const row of page.querySelectorAll<HTMLElement>('#payment-rows .payment-row')) {
        row.classList.toggle('active', row.dataset.row === String(active))
        const amount = row.querySelector<HTMLInputElement>('[name="amount"]')
        if (amount) amount.readOnly = taken.includes(Number(row.dataset.row))
      }
      for (const button of page.querySelectorAll<HTMLElement>('#modal-root .pay .method')) {
        const on = button.dataset.id === method
        button.classList.toggle('active', on)
        button.setAttribute('aria-pressed', String(on))
      }
      // Nobody divides or leaves open what others have paid.
      for (const button of page.querySelectorAll<HTMLButtonElement>('#modal-root .pay-options > .ghost')) {
        button.disabled = isOver
      }
    },
    addRow(row: Markup): void {
      insert('beforeend', '#payment-rows', row)
      find('.payment-row:last-child')?.scrollIntoView({ block: 'nearest' })
    },
    /** Every payment anew, once a bill was divided. */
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
    /** Puts the cursor into an amount, unless a keyboard on the screen would then cover the sheet. */
    beginAt(id: number): void {
      if (!page.defaultView?.matchMedia('(pointer: coarse)').matches) amountField(id)?.focus()
    },
    /** Confirms the sheet as a tap on its button would. */
    submit: (): void => find<HTMLFormElement>('#modal-form')?.requestSubmit(),
    openQris(screen: Markup): void {
      code = openLayer(page, screen)
      // The customer scans first: the switch below would scroll the code away.
      code.root.querySelector<HTMLElement>('[data-back]')?.focus()
    },
    closeQris: (): void => code?.close(),
    /** A guest looks at a code, or holds their card to a terminal. */
    isAsking: (): boolean => find('.qris-screen') !== null,
    /** What the cashier says on the QRIS screen; nothing where it is not open. */
    qrisAnswer(): { verified: boolean; reference: string } | null {
      const verified = find<HTMLInputElement>('#qris-screen [name="qrisVerified"]')
      const reference = find<HTMLInputElement>('#qris-screen [name="qrisReference"]')
      return verified && reference && { verified: verified.checked, reference: reference.value }
    },
    refuseQris(text: string): void {
      const place = find<HTMLElement>('#qris-error')
      if (!place) return
      place.hidden = false
      place.textContent = text
    },
    /** Shows a refusal in the open sheet; false where none is open. */
    refuse: (text: string): boolean => showInForm(page, text),
  }
}

export type PayView = ReturnType<typeof createPayView>
