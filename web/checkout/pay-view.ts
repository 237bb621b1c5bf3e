import { showInForm } from '../shell/form-check.ts'
import { fill, type Markup } from '../ui/html.ts'
import { refill } from '../ui/update-element.ts'

interface PaintedFor {
  row: number
  method: string
  /** Payments that a provider took: nobody changes them by hand. */
  taken: readonly number[]
}

/** The page's side of the payment sheet. It writes only what changed, and never into a field that is being typed in. */
export interface PayView {
  /** What the frame of the sheet holds beside its body: a button in its head, lines over its submit. */
  frame(head: Markup, foot: Markup): void
  paint(parts: Readonly<Record<string, Markup>>, at: PaintedFor): void
  addRow(row: Markup): void
  /** Every payment anew, once a bill was divided. */
  setRows(rows: Markup): void
  removeRow(id: number): void
  writeAmount(id: number, amount: number): void
  focusAmount(id: number): void
  /** The keys start there, unless those of the screen would cover it. */
  beginAt(id: number): void
  /** Confirms the sheet as a tap on its button would. */
  submit(): void
  openQris(screen: Markup): void
  closeQris(): void
  /** What the cashier says on the QRIS screen; nothing where it is not open. */
  qrisAnswer(): { verified: boolean; reference: string } | null
  refuseQris(text: string): void
  /** Shows a refusal in the open sheet; false where none is open. */
  refuse(text: string): boolean
}

export function createPayView(page: Document): PayView {
  const painted = new WeakMap<Element, string>()
  const find = <E extends Element>(selector: string) => page.querySelector<E>(`#modal-root ${selector}`)
  const amountField = (id: number) => find<HTMLInputElement>(`#pay-amount-${id}`)
  const insert = (place: InsertPosition, selector: string, markup: Markup) =>
    find(selector)?.insertAdjacentHTML(place, markup.text)

  function closeQris(): void {
    page.getElementById('qris-screen')?.remove()
    find('.modal-backdrop')?.removeAttribute('inert')
  }

  return {
    frame(head, foot) {
      insert('beforeend', '.modal-head', head)
      insert('afterbegin', '.modal-footer', foot)
      // What is due is read first, also where so many ways to pay stand above the amount that its focus scrolled them away.
      find('.modal-body')?.scrollTo(0, 0)
    },
    paint(parts, { row: active, method, taken }) {
      for (const [selector, markup] of Object.entries(parts)) {
        const place = find(selector)
        if (!place || painted.get(place) === markup.text) continue
        refill(place, markup)
        painted.set(place, markup.text)
      }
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
    },
    addRow(row) {
      insert('beforeend', '#payment-rows', row)
      find('.payment-row:last-child')?.scrollIntoView({ block: 'nearest' })
    },
    setRows(rows) {
      const place = find('#payment-rows')
      if (place) fill(place, rows)
    },
    removeRow: (id) => find(`[data-row="${id}"]`)?.remove(),
    writeAmount(id, amount) {
      const field = amountField(id)
      if (field) field.value = String(amount)
    },
    focusAmount(id) {
      amountField(id)?.focus()
    },
    beginAt(id) {
      if (!page.defaultView?.matchMedia('(pointer: coarse)').matches) amountField(id)?.focus()
    },
    submit: () => find<HTMLFormElement>('#modal-form')?.requestSubmit(),
    openQris(screen) {
      closeQris()
      find('.modal-backdrop')?.setAttribute('inert', '')
      page.getElementById('modal-root')?.insertAdjacentHTML('beforeend', screen.text)
      const opened = find<HTMLElement>('#qris-screen')
      // It goes back to the payment, and what was typed there.
      opened?.addEventListener('keydown', (event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        closeQris()
      })
      opened?.querySelector<HTMLElement>('[data-action="qris-back"]')?.focus()
    },
    closeQris,
    qrisAnswer() {
      const verified = find<HTMLInputElement>('#qris-screen [name="qrisVerified"]')
      const reference = find<HTMLInputElement>('#qris-screen [name="qrisReference"]')
      return verified && reference && { verified: verified.checked, reference: reference.value }
    },
    refuseQris(text) {
      const place = find<HTMLElement>('#qris-error')
      if (!place) return
      place.hidden = false
      place.textContent = text
    },
    refuse: (text) => showInForm(page, text),
  }
}
