import { isNumberField } from '../../ui/number-field.ts'

/** A scanner that types: each code comes as a burst of keys, ended by Enter. */

/** No hand is as quick. */
export const SCAN_GAP_MS = 50
export const SCAN_MIN_LENGTH = 4
/** The shortest barcode on goods: no price is typed that fast and that long. */
const LEAST_BARCODE = 8

export type ScanField = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | HTMLElement

const TEXT_FIELDS =
  'input:not([type]), input:is([type=text], [type=search], [type=number], [type=tel], [type=email], [type=url], [type=password]), textarea, select, [contenteditable]:not([contenteditable="false"])'

export function editableField(element: Element | null | undefined): ScanField | null {
  return element?.matches?.(TEXT_FIELDS) ? (element as ScanField) : null
}

interface ScanListenerOptions {
  /** Gets the code and the field it was typed in; false when the code was not used. */
  onScan(code: string, field: ScanField | null): boolean
  gap?: number
  minLength?: number
}

const hasValue = (field: ScanField | null): field is HTMLInputElement => field !== null && 'value' in field

const keepsValue = (field: HTMLInputElement): boolean => field.matches('select') || isNumberField(field)

const CAPTURE = '[data-scan-capture]'

/** A code may belong there, such as that of a delivery note: only what names goods leaves it again. */
export const takesWords = (field: ScanField | null): boolean =>
  hasValue(field) && !keepsValue(field) && !field.closest(CAPTURE)

function write(field: HTMLInputElement, value: string): void {
  field.value = value
  field.dispatchEvent(new Event('input', { bubbles: true }))
  if (field.matches('select')) field.dispatchEvent(new Event('change', { bubbles: true }))
}

export function createScanListener({ onScan, gap = SCAN_GAP_MS, minLength = SCAN_MIN_LENGTH }: ScanListenerOptions) {
  let burst = ''
  let last = Number.NEGATIVE_INFINITY
  let start: ScanField | null = null
  let before: string | null = null

  function forget(): void {
    burst = ''
    last = Number.NEGATIVE_INFINITY
  }

  function deliver(code: string, field: ScanField | null): void {
    if (!hasValue(field) || before === null) {
      onScan(code, field)
      return
    }
    const typed = field.value
    write(field, before)
    if (!onScan(code, field)) write(field, typed)
  }

  function end(event: KeyboardEvent, field: ScanField | null): void {
    const code = burst
    const quick = event.timeStamp - last < gap
    forget()
    if (!quick || code.length < minLength || field !== start) return
    if (field?.matches('[type=password], [data-scan-enter]')) return
    // A scan never submits a form that is half filled in, nor clicks the button that has the focus.
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!field || field.closest(CAPTURE)) deliver(code, field)
    else if (takesWords(field)) {
      // The list of a sheet takes its goods from wherever they are scanned there.
      if (field.closest('form')?.querySelector(CAPTURE)) deliver(code, field)
    } else if (hasValue(field) && before !== null && (field.matches('select') || code.length >= LEAST_BARCODE)) {
      // A price stays what it was, and so does the supplier that a sheet opens with.
      write(field, before)
      onScan(code, field)
    }
  }

  function keydown(event: KeyboardEvent): void {
    const { key } = event
    if (key === 'Shift' || key === 'CapsLock') return
    const field = editableField(event.target as Element)
    const typed = !(event.ctrlKey || event.altKey || event.metaKey || event.isComposing || event.repeat)
    if (typed && key === 'Enter') end(event, field)
    if (!typed || key.length !== 1) {
      forget()
      return
    }
    if (!burst || event.timeStamp - last >= gap) {
      burst = ''
      start = field
      before = hasValue(field) ? field.value : null
    }
    burst += key
    last = event.timeStamp
  }

  return {
    keydown,
    attach(target: Pick<Window, 'addEventListener' | 'removeEventListener'> = globalThis.window): () => void {
      target.addEventListener('keydown', keydown, { capture: true })
      return () => target.removeEventListener('keydown', keydown, { capture: true })
    },
  }
}
