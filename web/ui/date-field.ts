/**
 * Browsers report each key in a date field: typing "2026" passes the years 2, 20 and 202. Listeners get the finished
 * date only; one picked from the calendar is reported at once.
 */

const DATE_INPUTS = 'input:is([type="date"], [type="time"], [type="datetime-local"], [type="month"])'
/** Any other key ends the typing. */
const EDITING_KEYS = /^(\d|Arrow.*|Backspace|Delete|Home|End|Shift)$/

export const isDateField = (target: unknown): target is HTMLInputElement =>
  (target as Element | null)?.matches?.(DATE_INPUTS) === true

export function installDateFields(page: Document): void {
  let editedField: HTMLInputElement | null = null
  let valueBefore = ''

  function reportChange(): void {
    const field = editedField
    editedField = null
    if (!field || field.value === valueBefore) return
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  }

  page.addEventListener(
    'keydown',
    ({ target, key }) => {
      if (!isDateField(target)) return
      if (!EDITING_KEYS.test(key)) reportChange()
      else if (editedField !== target) {
        editedField = target
        valueBefore = target.value
      }
    },
    true,
  )
  for (const type of ['input', 'change']) {
    page.addEventListener(type, (event) => editedField === event.target && event.stopImmediatePropagation(), true)
  }
  for (const type of ['focusout', 'pointerdown']) {
    page.addEventListener(type, ({ target }) => target === editedField && reportChange(), true)
  }
}
