import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import { switchRow } from '../ui/fields.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'

/** Stations, allergens and diets in the item form, for the kitchen plugin. */

type Choice = Readonly<{ id: string; name: string }>

interface StationSection {
  title: string
  help: string
  /** Names the stations of the category. */
  inheritLabel: string
  stations: readonly Choice[]
  /** Null follows the category. Items with an empty list are served without a station. */
  value: readonly string[] | null
}

export function stationSectionHtml({ title, help, inheritLabel, stations, value }: StationSection): Markup {
  const stationSwitches = stations.map(({ id, name }) =>
    switchRow({
      label: name,
      checked: value?.includes(id),
      disabled: !value,
      attrs: { 'data-station': id, ...SHOWN_WHEN_FOLDED },
    }),
  )
  const followSwitch = switchRow({ label: inheritLabel, checked: !value, attrs: { 'data-station-follow': true } })
  return facet({ title, help }, html`<div class="switches" data-stations>${followSwitch}${stationSwitches}</div>`)
}

/** Names the stations of another category. */
export function showInheritedStations(root: Element, inheritLabel: string): void {
  const label = root.querySelector('[data-station-follow]')?.closest('label')?.querySelector('.switch-label')
  if (label) label.textContent = inheritLabel
}

/** Disables the stations if the category decides. They keep their ticks. */
export function syncStations(followBox: HTMLInputElement): void {
  const boxes = followBox.closest('[data-stations]')?.querySelectorAll<HTMLInputElement>('[data-station]') ?? []
  for (const box of boxes) box.disabled = followBox.checked
}

const tickedIds = (root: Element, name: string): string[] =>
  [...root.querySelectorAll<HTMLInputElement>(`[data-${name}]:checked`)].map((box) => box.dataset[name] ?? '')

/** Undefined if the form has no such section. Null follows the category. */
export function readStationSection(root: Element): string[] | null | undefined {
  const section = root.querySelector('[data-stations]')
  if (!section) return undefined
  return section.querySelector('[data-station-follow]:checked') ? null : tickedIds(section, 'station')
}

interface AllergenSection {
  title: string
  help: string
  dietTitle: string
  allergens: readonly Choice[]
  diets: readonly Choice[]
  value: { allergens?: readonly string[] | undefined; diet?: readonly string[] | undefined }
}

function tagChips(label: string, name: string, options: readonly Choice[], selected: readonly string[] = []): Content {
  const chip = ({ id, name: text }: Choice) =>
    html`<label class="chip"><input type="checkbox" ${attributes({ [`data-${name}`]: id, checked: selected.includes(id), ...SHOWN_WHEN_FOLDED })}>${text}</label>`
  return html`<div class="chips tick-chips" role="group" aria-label="${label}">${options.map(chip)}</div>`
}

export function allergenSectionHtml(section: AllergenSection): Markup {
  const { title, help, dietTitle, allergens, diets, value } = section
  return facet(
    { title, help },
    html`<div class="stack" data-allergens>${tagChips(title, 'allergen', allergens, value.allergens)}<h3>${dietTitle}</h3>${tagChips(dietTitle, 'diet', diets, value.diet)}</div>`,
  )
}

interface ItemTags {
  allergens: string[]
  diet: string[]
}

/** Undefined if the form has no such section. Keeps only the hottest spice level that is ticked. */
export function readAllergenSection(root: Element): ItemTags | undefined {
  const section = root.querySelector('[data-allergens]')
  if (!section) return undefined
  const diet = tickedIds(section, 'diet')
  const hottest = diet
    .filter((id) => id.startsWith('spicy_'))
    .sort()
    .at(-1)
  return {
    allergens: tickedIds(section, 'allergen'),
    diet: diet.filter((id) => !id.startsWith('spicy_') || id === hottest),
  }
}
