/**
 * A date that is typed is one only at its end: "2026" passes the years 2, 20 and 202, and a list that followed each of
 * them would take the field away under the fingers. What is picked from the calendar counts at once.
 */

const DATES = 'input:is([type="date"], [type="time"], [type="datetime-local"], [type="month"])'
/** These change a part of the date; any other key leaves it. */
const EDITS = /^(\d|Arrow.*|Backspace|Delete|Home|End|Shift)$/

export const isDateField = (target: unknown): target is HTMLInputElement =>
  (target as Element | null)?.matches?.(DATES) === true

export function installDateFields(page: Document): void {
  let typing: HTMLInputElement | null = null
  let said = ''

  function finish(): void {
    const field = typing
    typing = null
    if (!field || field.value === said) return
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  }

  page.addEventListener(
    'keydown',
    ({ target, key }) => {
      if (!isDateField(target)) return
      if (!EDITS.test(key)) finish()
      else if (typing !== target) {
        typing = target
        said = target.value
      }
    },
    true,
  )
  for (const type of ['input', 'change']) {
    page.addEventListener(type, (event) => typing === event.target && event.stopImmediatePropagation(), true)
  }
  for (const type of ['focusout', 'pointerdown']) {
    page.addEventListener(type, ({ target }) => target === typing && finish(), true)
  }
}
