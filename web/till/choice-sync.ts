import { isMenu, menuStepCounts } from '../../shared/catalogue/menus.ts'
import { groupCounts, itemModifierGroups, type OfferedGroup } from '../../shared/catalogue/modifiers.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { t } from '../i18n.ts'
import { missingText, OPTION_FIELD, readChosen } from './choices.ts'
import { choiceKey, type MenuItems, menuMissing, PICK_FIELD, pickOptionsField, readMenu } from './set-menu.ts'

/** Updates the chips, status text and confirm button of an open sheet with each tap. */

const NOTE_MS = 2500
const noteTimers = new WeakMap<Element, ReturnType<typeof setTimeout>>()

const boxesOf = (set: Element, name: string): HTMLInputElement[] =>
  [...set.querySelectorAll<HTMLInputElement>('input')].filter((box) => box.name === name)

function showLimit(set: HTMLElement): void {
  // The set's own note comes first, before those of its picks.
  const note = set.querySelector<HTMLElement>('.choice-note')
  if (!note) return
  clearTimeout(noteTimers.get(note))
  note.textContent = t('options.max', { count: Number(set.dataset.limit) })
  note.hidden = false
  noteTimers.set(
    note,
    setTimeout(() => {
      note.hidden = true
    }, NOTE_MS),
  )
}

/** In a single choice, deselects the others; otherwise takes back a choice beyond the limit. */
function enforceLimit(set: HTMLElement, box: HTMLInputElement, isStrict: boolean): void {
  if (!box.checked) return
  const boxes = boxesOf(set, box.name)
  const limit = Number(set.dataset.limit)
  if (limit === 1) {
    for (const other of boxes) if (other !== box) other.checked = false
  } else if (isStrict && limit && boxes.filter((other) => other.checked).length > limit) {
    box.checked = false
    showLimit(set)
  }
}

type Marks = Pick<ReturnType<typeof groupCounts>[number], 'count' | 'missing' | 'over'>

function markSet(set: HTMLElement | undefined, { count, missing, over }: Marks): void {
  if (!set) return
  const limit = Number(set.dataset.limit)
  set.classList.toggle('missing', missing)
  set.classList.toggle('over', over)
  set.classList.toggle('full', limit > 1 && count >= limit)
}

function showStatus(form: HTMLFormElement, kind: 'options' | 'menu', text: string): void {
  const line = form.querySelector<HTMLElement>(`[data-status="${kind}"]`)
  if (!line) return
  line.textContent = text
  // Once shown, it keeps its room: the chips stay under the finger.
  if (text) line.hidden = false
}

/** True if a size is still to be chosen. Sold-out sizes are disabled and can't be required. */
function lacksVariant(form: HTMLFormElement): boolean {
  const sizes = [...form.querySelectorAll<HTMLInputElement>('[name="variantId"]:enabled')]
  return sizes.length > 0 && !sizes.some(({ checked }) => checked)
}

/** Marks the button as disabled while choices are missing. It can still be tapped, which scrolls to them. */
function updateConfirm(form: HTMLFormElement): void {
  const button = form.querySelector<HTMLButtonElement>('button[type="submit"]')
  if (!button) return
  const options = lacksVariant(form) || form.querySelector(`[data-choices="${OPTION_FIELD}"]:is(.missing, .over)`)
  const menu = form.querySelector('[data-status="menu"]')?.textContent
  button.setAttribute('aria-disabled', String(Boolean(options || menu)))
}

/** Scrolls to the first choice that is missing or over its limit. */
export function scrollToInvalidChoice(form: HTMLFormElement): void {
  const invalid = [...form.querySelectorAll<HTMLElement>('.choices:is(.missing, .over)')]
  invalid.find((set) => set.offsetParent)?.scrollIntoView({ block: 'center' })
}

/** After a single choice, scrolls to the next set that needs one. */
export function scrollToNextChoice(form: HTMLFormElement, box: HTMLInputElement): void {
  const set = box.closest<HTMLElement>('.choices')
  if (!box.checked || !set || set.dataset.limit !== '1') return
  const sets = [...form.querySelectorAll<HTMLElement>('.choices')]
  const next = sets.slice(sets.indexOf(set) + 1).find((other) => other.matches('.missing') && other.offsetParent)
  next?.scrollIntoView({ block: 'nearest' })
}

const setsOf = (form: ParentNode, name: string): HTMLElement[] =>
  [...form.querySelectorAll<HTMLElement>('.choices')].filter((set) => set.dataset.choices === name)

function markGroups(form: HTMLFormElement, name: string, groups: readonly OfferedGroup[], chosen: readonly string[]) {
  const sets = new Map(setsOf(form, name).map((set) => [set.dataset.group, set]))
  for (const count of groupCounts(groups, chosen)) markSet(sets.get(count.group.id), count)
}

/** Enforces the limits of an item's options on its open sheet, and says what is missing. */
export function mountSheet(form: HTMLFormElement | null, groups: readonly OfferedGroup[]): void {
  if (!form || !groups.length) return
  const refresh = () => {
    const chosen = readChosen(form)
    markGroups(form, OPTION_FIELD, groups, chosen)
    showStatus(form, 'options', missingText(groups, chosen, lacksVariant(form)))
    updateConfirm(form)
  }
  form.addEventListener('change', ({ target }) => {
    const box = target as HTMLInputElement
    const set = box.closest<HTMLElement>('.choices')
    if (box.name === 'variantId') refresh()
    if (box.name !== OPTION_FIELD || !set) return
    enforceLimit(set, box, true)
    refresh()
    scrollToNextChoice(form, box)
  })
  refresh()
}

/** Enforces the limits of a set menu's picks on its open sheet, and says what is missing. */
export function mountMenu(form: HTMLFormElement | null, item: Item, options: MenuItems): void {
  if (!form || !isMenu(item)) return
  const steps = new Map(setsOf(form, PICK_FIELD).map((set) => [set.dataset.stepId, set]))
  const optionsOfPicks = [...form.querySelectorAll<HTMLElement>('.pick-options')]
  const refresh = () => {
    const picks = readMenu(form, item)
    const picked = new Map(picks.map((pick) => [choiceKey(pick.stepId, pick), pick]))
    for (const count of menuStepCounts(item, picks)) markSet(steps.get(count.step.id), count)
    for (const box of optionsOfPicks) box.hidden = !picked.has(box.dataset.pick ?? '')
    for (const [key, { itemId, modifierIds = [] }] of picked) {
      markGroups(form, pickOptionsField(key), itemModifierGroups(options.state, options.itemOf(itemId)), modifierIds)
    }
    showStatus(form, 'menu', menuMissing(item, picks, options))
    updateConfirm(form)
  }
  form.addEventListener('change', ({ target }) => {
    const box = target as HTMLInputElement
    const set = box.closest<HTMLElement>('.choices')
    const isMenuBox = box.name === PICK_FIELD || box.name.startsWith(pickOptionsField(''))
    if (set && isMenuBox) enforceLimit(set, box, box.name === PICK_FIELD)
    refresh()
    if (isMenuBox) scrollToNextChoice(form, box)
  })
  refresh()
}
