import { isNumberField } from '../../ui/number-field.ts'

/** Detects scanners that act as keyboards: a code is a fast burst of keys that ends with Enter. */

/** Faster than anybody types. */
export const SCAN_GAP_MS = 50
export const SCAN_MIN_LENGTH = 4
/** The shortest barcode on goods. Nobody types a price of that length so fast. */
const MIN_BARCODE_LENGTH = 8

export type ScanField = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | HTMLElement

const TEXT_FIELDS =
  'input:not([type]), input:is([type=text], [type=search], [type=number], [type=tel], [type=email], [type=url], [type=password]), textarea, select, [contenteditable]:not([contenteditable="false"])'

export function editableField(element: Element | null | undefined): ScanField | null {
  return element?.matches?.(TEXT_FIELDS) ? (element as ScanField) : null
}

interface ScanListenerOptions {
  /** Gets the code and the focused field. Returns false if the code wasn't used. */
  onScan(code: string, field: ScanField | null): boolean
  gap?: number
  minLength?: number
}

const hasValue = (field: ScanField | null): field is HTMLInputElement => field !== null && 'value' in field

const isNumberOrSelect = (field: HTMLInputElement): boolean => field.matches('select') || isNumberField(field)

const CAPTURE_SELECTOR = '[data-scan-capture]'

/** The line of a stock count that a field is in. It notes when its quantity was typed. */
const countedLine = (field: ScanField | null) => field?.closest<HTMLElement>('[data-counted-at]')

/**
 * True if a code may be meant for this field, such as a delivery note's number. It stays there, unless the sheet's list
 * of goods uses it.
 */
export const acceptsText = (field: ScanField | null): boolean =>
  hasValue(field) && !isNumberOrSelect(field) && !field.closest(CAPTURE_SELECTOR)

function write(field: HTMLInputElement, value: string): void {
  field.value = value
  field.dispatchEvent(new Event('input', { bubbles: true }))
  if (field.matches('select')) field.dispatchEvent(new Event('change', { bubbles: true }))
}

export function createScanListener({ onScan, gap = SCAN_GAP_MS, minLength = SCAN_MIN_LENGTH }: ScanListenerOptions) {
  let burst = ''
  let lastKeyAt = Number.NEGATIVE_INFINITY
  let startField: ScanField | null = null
  let valueBefore: string | null = null
  let countedBefore = ''

  function reset(): void {
    burst = ''
    lastKeyAt = Number.NEGATIVE_INFINITY
  }

  /**
   * Gives the field back its value from before the scan, and a counted line its time: sales since then still count. If
   * nothing uses the code, it stays in the field.
   */
  function deliver(code: string, field: ScanField | null): void {
    if (!hasValue(field) || valueBefore === null) {
      onScan(code, field)
      return
    }
    const typed = field.value
    write(field, valueBefore)
    const line = countedLine(field)
    if (line) line.dataset.countedAt = countedBefore
    if (!onScan(code, field)) write(field, typed)
  }

  /** Ends a burst of keys, which is a scan if it was fast. */
  function handleEnter(event: KeyboardEvent, field: ScanField | null): void {
    const code = burst
    const isFast = event.timeStamp - lastKeyAt < gap
    reset()
    if (!isFast || code.length < minLength || field !== startField) return
    if (field?.matches('[type=password], [data-scan-enter]')) return
    // The Enter of a scan must not submit a form or click the focused button.
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!field || field.closest(CAPTURE_SELECTOR)) deliver(code, field)
    else if (acceptsText(field)) {
      // A sheet with a list of goods accepts scans in any of its fields.
      if (field.closest('form')?.querySelector(CAPTURE_SELECTOR)) deliver(code, field)
    } else if (
      hasValue(field) &&
      valueBefore !== null &&
      (field.matches('select') || code.length >= MIN_BARCODE_LENGTH)
    ) {
      // Restores the price or selection that the scan overwrote.
      write(field, valueBefore)
      onScan(code, field)
    }
  }

  function keydown(event: KeyboardEvent): void {
    const { key } = event
    if (key === 'Shift' || key === 'CapsLock') return
    const field = editableField(event.target as Element)
    const isTyped = !(event.ctrlKey || event.altKey || event.metaKey || event.isComposing || event.repeat)
    if (isTyped && key === 'Enter') handleEnter(event, field)
    if (!isTyped || key.length !== 1) {
      reset()
      return
    }
    if (!burst || event.timeStamp - lastKeyAt >= gap) {
      burst = ''
      startField = field
      valueBefore = hasValue(field) ? field.value : null
      // Empty for a line of a stored draft, which keeps the draft's time.
      countedBefore = countedLine(field)?.dataset.countedAt ?? ''
    }
    burst += key
    lastKeyAt = event.timeStamp
  }

  return {
    keydown,
    attach(target: Pick<Window, 'addEventListener' | 'removeEventListener'> = globalThis.window): () => void {
      target.addEventListener('keydown', keydown, { capture: true })
      return () => target.removeEventListener('keydown', keydown, { capture: true })
    },
  }
}
