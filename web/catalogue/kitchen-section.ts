import { facet, SHOWN_WHEN_FOLDED } from '../ui/facet.ts'
import { switchRow } from '../ui/fields.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'

/** Where an item is prepared, and what the kitchen must know of it: for the plugin that runs the kitchen. */

type Choice = Readonly<{ id: string; name: string }>

interface StationSection {
  title: string
  help: string
  /** Names the stations of the category. */
  inheritLabel: string
  stations: readonly Choice[]
  /** Null follows the category; an empty list is served directly. */
  value: readonly string[] | null
}

export function stationSectionHtml({ title, help, inheritLabel, stations, value }: StationSection): Markup {
  const own = stations.map(({ id, name }) =>
    switchRow({
      label: name,
      checked: value?.includes(id),
      disabled: !value,
      attrs: { 'data-station': id, ...SHOWN_WHEN_FOLDED },
    }),
  )
  const follow = switchRow({ label: inheritLabel, checked: !value, attrs: { 'data-station-follow': true } })
  return facet({ title, help }, html`<div class="switches" data-stations>${follow}${own}</div>`)
}

/** The boxes keep their ticks while the category decides. */
export function syncStations(follow: HTMLInputElement): void {
  const boxes = follow.closest('[data-stations]')?.querySelectorAll<HTMLInputElement>('[data-station]') ?? []
  for (const box of boxes) box.disabled = follow.checked
}

const ticked = (root: Element, name: string): string[] =>
  [...root.querySelectorAll<HTMLInputElement>(`[data-${name}]:checked`)].map((box) => box.dataset[name] ?? '')

/** Absent where the form has no such section; null follows the category. */
export function readStationSection(root: Element): string[] | null | undefined {
  const section = root.querySelector('[data-stations]')
  if (!section) return undefined
  return section.querySelector('[data-station-follow]:checked') ? null : ticked(section, 'station')
}

interface AllergenSection {
  title: string
  help: string
  dietTitle: string
  allergens: readonly Choice[]
  diets: readonly Choice[]
  value: { allergens?: readonly string[] | undefined; diet?: readonly string[] | undefined }
}

function tagChips(label: string, name: string, options: readonly Choice[], on: readonly string[] = []): Content {
  const chip = ({ id, name: text }: Choice) =>
    html`<label class="chip"><input type="checkbox" ${attributes({ [`data-${name}`]: id, checked: on.includes(id), ...SHOWN_WHEN_FOLDED })}>${text}</label>`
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

/** A dish is as hot as the hottest level that is ticked. */
export function readAllergenSection(root: Element): ItemTags | undefined {
  const section = root.querySelector('[data-allergens]')
  if (!section) return undefined
  const diet = ticked(section, 'diet')
  const hottest = diet
    .filter((id) => id.startsWith('spicy_'))
    .sort()
    .at(-1)
  return {
    allergens: ticked(section, 'allergen'),
    diet: diet.filter((id) => !id.startsWith('spicy_') || id === hottest),
  }
}
