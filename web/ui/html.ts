/** Markup that is safe to show. Only `html` and `raw` make it, so a name with a `<` in it never does. */
export class Markup {
  readonly text: string
  constructor(text: string) {
    this.text = text
  }
  toString(): string {
    return this.text
  }
}

/**
 * What may stand in markup. `true` is left out on purpose: it would write nothing where a person reading the
 * template expects "true" (`aria-pressed="${String(on)}"`).
 */
export type Content = Markup | string | number | false | null | undefined | readonly Content[]

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export function esc(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (sign) => ENTITIES[sign] as string)
}

function write(content: Content): string {
  if (content instanceof Markup) return content.text
  if (Array.isArray(content)) return content.map(write).join('')
  return content === false ? '' : esc(content)
}

/** Markup from a template: texts are escaped; markup and lists of it stay; false, null and undefined write nothing. */
export function html(strings: TemplateStringsArray, ...contents: Content[]): Markup {
  let text = strings[0] ?? ''
  for (let at = 0; at < contents.length; at++) text += write(contents[at]) + strings[at + 1]
  return new Markup(text)
}

const SIGNS = Object.fromEntries(Object.entries(ENTITIES).map(([sign, entity]) => [entity, sign]))

/** What stands between two tags, as a person reads it. */
export const unescaped = (escaped: string): string =>
  escaped.replace(/&(?:amp|lt|gt|quot|#39);/g, (entity) => SIGNS[entity] ?? entity)

/**
 * What a reader sees of a piece of markup, for comparing and for initials.
 * @public
 */
export const plainText = (content: string | Markup): string =>
  typeof content === 'string' ? content.trim() : unescaped(content.text.replace(/<[^>]*>/g, '').trim())

/** For markup that was made elsewhere and is known to be safe, such as a drawing. Never for what a person typed. */
export const raw = (text: string): Markup => new Markup(text)

/** Attributes by name, or a piece of markup. True writes the bare name; false, null and undefined leave it out. */
export type Attributes = Readonly<Record<string, string | number | boolean | null | undefined>> | Markup

export function attributes(given: Attributes | undefined): Markup {
  if (given instanceof Markup) return given
  const present = Object.entries(given ?? {}).filter(([, value]) => value != null && value !== false)
  return raw(present.map(([name, value]) => (value === true ? name : `${name}="${esc(value)}"`)).join(' '))
}

/** Class names in order, without the absent ones. */
export const classes = (...names: readonly (string | false | null | undefined)[]): string =>
  names.filter(Boolean).join(' ')

/** Puts what there is in one line. */
export const joined = (facts: ReadonlyArray<string | number | false | null | undefined>): string =>
  facts.filter(Boolean).join(' · ')

/** Facts with dots between them. A dot stays with the one before it: no line begins with it. */
export const dotted = (facts: Content): Markup =>
  raw(html`${facts}`.text.replace(/ ·(?= )(?![^<>]*>)/g, '<span class="dot-between"> ·</span>'))

/** The one way of a screen's markup into the page. */
export function fill(element: Element, markup: Markup): void {
  element.innerHTML = markup.text
}
