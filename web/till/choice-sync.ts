import { isMenu, menuStepCounts } from '../../shared/catalogue/menus.ts'
import { groupCounts, itemModifierGroups, type OfferedGroup } from '../../shared/catalogue/modifiers.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { t } from '../i18n.ts'
import { missingText, OPTION_FIELD, readChosen } from './choices.ts'
import { choiceKey, type MenuItems, menuMissing, PICK_FIELD, pickOptions, readMenu } from './set-menu.ts'

/** Keeps an open sheet's chips, its words on what is missing, and its confirm button in step with each tap. */

const NOTE_TIME = 2500
const noteTimers = new WeakMap<Element, ReturnType<typeof setTimeout>>()

const boxesOf = (set: Element, name: string): HTMLInputElement[] =>
  [...set.querySelectorAll<HTMLInputElement>('input')].filter((box) => box.name === name)

function showLimit(set: HTMLElement): void {
  // Notes of the options of a pick stand in the same set, after its own.
  const note = set.querySelector<HTMLElement>('.choice-note')
  if (!note) return
  clearTimeout(noteTimers.get(note))
  note.textContent = t('options.max', { count: Number(set.dataset.limit) })
  note.hidden = false
  noteTimers.set(
    note,
    setTimeout(() => {
      note.hidden = true
    }, NOTE_TIME),
  )
}

/** Where one may be picked, the choice moves to the chip just tapped; elsewhere one too many is taken back. */
function settle(set: HTMLElement, box: HTMLInputElement, refuses: boolean): void {
  if (!box.checked) return
  const boxes = boxesOf(set, box.name)
  const limit = Number(set.dataset.limit)
  if (limit === 1) {
    for (const other of boxes) if (other !== box) other.checked = false
  } else if (refuses && limit && boxes.filter((other) => other.checked).length > limit) {
    box.checked = false
    showLimit(set)
  }
}

type Marks = Pick<ReturnType<typeof groupCounts>[number], 'count' | 'missing' | 'over'>

function mark(set: HTMLElement | undefined, { count, missing, over }: Marks): void {
  if (!set) return
  const limit = Number(set.dataset.limit)
  set.classList.toggle('missing', missing)
  set.classList.toggle('over', over)
  set.classList.toggle('full', limit > 1 && count >= limit)
}

function say(form: HTMLFormElement, kind: 'options' | 'menu', text: string): void {
  const line = form.querySelector<HTMLElement>(`[data-status="${kind}"]`)
  if (!line) return
  line.textContent = text
  line.hidden = !text
}

/** Sold out, a size can't be asked for. */
function lacksVariant(form: HTMLFormElement): boolean {
  const sizes = [...form.querySelectorAll<HTMLInputElement>('[name="variantId"]:enabled')]
  return sizes.length > 0 && !sizes.some(({ checked }) => checked)
}

/** One rule for the button, whichever part of the sheet has just changed. It can be tapped all the same: it then leads. */
function syncConfirm(form: HTMLFormElement): void {
  const button = form.querySelector<HTMLButtonElement>('button[type="submit"]')
  if (!button) return
  const options = lacksVariant(form) || form.querySelector(`[data-choices="${OPTION_FIELD}"]:is(.missing, .over)`)
  const menu = form.querySelector('[data-status="menu"]')?.textContent
  button.setAttribute('aria-disabled', String(Boolean(options || menu)))
}

/** Whoever confirms too early is brought to the first choice that is missing, or one too many. */
export function leadToChoice(form: HTMLFormElement): void {
  const open = [...form.querySelectorAll<HTMLElement>('.choices:is(.missing, .over)')]
  open.find((set) => set.offsetParent)?.scrollIntoView({ block: 'center' })
}

/** After a pick that leaves nothing to choose in its set, the next set that still needs one comes into view. */
export function moveOn(form: HTMLFormElement, box: HTMLInputElement): void {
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
  for (const count of groupCounts(groups, chosen)) mark(sets.get(count.group.id), count)
}

export function mountSheet(form: HTMLFormElement | null, groups: readonly OfferedGroup[]): void {
  if (!form || !groups.length) return
  const refresh = () => {
    const chosen = readChosen(form)
    markGroups(form, OPTION_FIELD, groups, chosen)
    say(form, 'options', missingText(groups, chosen, lacksVariant(form)))
    syncConfirm(form)
  }
  form.addEventListener('change', ({ target }) => {
    const box = target as HTMLInputElement
    const set = box.closest<HTMLElement>('.choices')
    if (box.name === 'variantId') refresh()
    if (box.name !== OPTION_FIELD || !set) return
    settle(set, box, true)
    refresh()
    moveOn(form, box)
  })
  refresh()
}

export function mountMenu(form: HTMLFormElement | null, item: Item, options: MenuItems): void {
  if (!form || !isMenu(item)) return
  const steps = new Map(setsOf(form, PICK_FIELD).map((set) => [set.dataset.stepId, set]))
  const optionsOfPicks = [...form.querySelectorAll<HTMLElement>('.pick-options')]
  const refresh = () => {
    const picks = readMenu(form, item)
    const picked = new Map(picks.map((pick) => [choiceKey(pick.stepId, pick), pick]))
    for (const count of menuStepCounts(item, picks)) mark(steps.get(count.step.id), count)
    for (const box of optionsOfPicks) box.hidden = !picked.has(box.dataset.pick ?? '')
    for (const [key, { itemId, modifierIds = [] }] of picked) {
      markGroups(form, pickOptions(key), itemModifierGroups(options.state, options.itemOf(itemId)), modifierIds)
    }
    say(form, 'menu', menuMissing(item, picks, options))
    syncConfirm(form)
  }
  form.addEventListener('change', ({ target }) => {
    const box = target as HTMLInputElement
    const set = box.closest<HTMLElement>('.choices')
    const ofMenu = box.name === PICK_FIELD || box.name.startsWith(pickOptions(''))
    if (set && ofMenu) settle(set, box, box.name === PICK_FIELD)
    refresh()
    if (ofMenu) moveOn(form, box)
  })
  refresh()
}
