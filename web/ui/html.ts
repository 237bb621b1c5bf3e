/** Markup that is safe to insert. Only `html` and `raw` create it, so typed text is always escaped. */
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
 * Allowed in a template. `true` is excluded on purpose: it would write nothing where the template suggests "true" (use
 * `aria-pressed="${String(on)}"`).
 */
export type Content = Markup | string | number | false | null | undefined | readonly Content[]

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export function esc(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character] as string)
}

function contentText(content: Content): string {
  if (content instanceof Markup) return content.text
  if (Array.isArray(content)) return content.map(contentText).join('')
  return content === false ? '' : esc(content)
}

/** Escapes texts, keeps markup and lists of it, and leaves out false, null and undefined. */
export function html(strings: TemplateStringsArray, ...contents: Content[]): Markup {
  let text = strings[0] ?? ''
  for (let index = 0; index < contents.length; index++) text += contentText(contents[index]) + strings[index + 1]
  return new Markup(text)
}

const CHARACTERS = Object.fromEntries(Object.entries(ENTITIES).map(([sign, entity]) => [entity, sign]))

export const unescaped = (escaped: string): string =>
  escaped.replace(/&(?:amp|lt|gt|quot|#39);/g, (entity) => CHARACTERS[entity] ?? entity)

/** The visible text, for comparisons and initials. @public */
export const plainText = (content: string | Markup): string =>
  typeof content === 'string' ? content.trim() : unescaped(content.text.replace(/<[^>]*>/g, '').trim())

/** Only for markup that is known to be safe, such as a drawing. Never for typed text. */
export const raw = (text: string): Markup => new Markup(text)

/** True writes the bare name. False, null and undefined leave the attribute out. */
export type Attributes = Readonly<Record<string, string | number | boolean | null | undefined>> | Markup

export function attributes(values: Attributes | undefined): Markup {
  if (values instanceof Markup) return values
  const present = Object.entries(values ?? {}).filter(([, value]) => value != null && value !== false)
  return raw(present.map(([name, value]) => (value === true ? name : `${name}="${esc(value)}"`)).join(' '))
}

export const classes = (...names: readonly (string | false | null | undefined)[]): string =>
  names.filter(Boolean).join(' ')

/** Separated by dots, without absent ones. */
export const joinFacts = (facts: ReadonlyArray<string | number | false | null | undefined>): string =>
  facts.filter(Boolean).join(' · ')

/** Keeps each dot with the fact before it, so that no line begins with a dot. */
export const factLine = (facts: Content): Markup =>
  raw(html`${facts}`.text.replace(/ ·(?= )(?![^<>]*>)/g, '<span class="dot-between"> ·</span>'))

/** Takes only `Markup`, so that no unescaped text gets into the page. */
export function fill(element: Element, markup: Markup): void {
  element.innerHTML = markup.text
}
