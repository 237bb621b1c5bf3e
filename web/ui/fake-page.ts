import type { Markup } from './html.ts'

const PART = /([.#]?)([\w-]+)|\[([\w-]+)(?:="([^"]*)")?\]/g

/** As much of a page as the client touches, for tests without a browser. */
export class FakeElement extends EventTarget {
  parent: FakeElement | null = null
  children: FakeElement[] = []
  /** Its text is no node of its own: what says something else is drawn anew. */
  childNodes: readonly never[] = []
  text = ''
  tag: string
  attrs = new Map<string, string>()
  ownerDocument = {
    activeElement: null,
    createElement: (tag: string) => new FakeElement(tag),
    getElementById: (): FakeElement | null => null,
  }
  isConnected = true
  disabled = false
  hidden = false

  constructor(tag: string, markup?: Markup) {
    super()
    this.tag = tag
    if (markup) this.innerHTML = markup.text
  }
  set innerHTML(source: string) {
    const open: FakeElement[] = [this]
    for (const [, end, tag = '', attrs = '', text] of source.matchAll(/<(\/?)(\w+)([^>]*)>|([^<]+)/g)) {
      const inside = open.at(-1) as FakeElement
      if (text) inside.text += text
      else if (end) open.pop()
      else {
        const child = new FakeElement(tag)
        for (const [, name = '', value = ''] of attrs.matchAll(/([\w-]+)(?:="([^"]*)")?/g)) child.attrs.set(name, value)
        inside.insertBefore(child, null)
        if (tag !== 'input') open.push(child)
      }
    }
  }
  get content() {
    return { firstElementChild: this.children[0], children: this.children }
  }
  get firstElementChild(): FakeElement | null {
    return this.children[0] ?? null
  }
  get childElementCount() {
    return this.children.length
  }
  get id() {
    return this.attrs.get('id') ?? ''
  }
  set className(names: string) {
    this.attrs.set('class', names)
  }
  private classes = () => (this.attrs.get('class') ?? '').split(' ').filter(Boolean)
  classList = {
    toggle: (name: string, on: boolean) => {
      const others = this.classes().filter((one) => one !== name)
      this.className = [...others, ...(on ? [name] : [])].join(' ')
    },
  }
  get dataset() {
    const data = [...this.attrs].filter(([name]) => name.startsWith('data-'))
    return Object.fromEntries(data.map(([name, value]) => [name.slice('data-'.length), value]))
  }

  insertBefore(child: FakeElement, next: FakeElement | null) {
    child.remove()
    child.parent = this
    this.children.splice(next ? this.children.indexOf(next) : this.children.length, 0, child)
  }
  remove() {
    this.parent?.children.splice(this.parent.children.indexOf(this), 1)
  }
  replaceWith(other: FakeElement) {
    this.parent?.insertBefore(other, this)
    this.remove()
  }
  replaceChildren() {
    this.children = []
  }
  prepend = (child: FakeElement) => this.insertBefore(child, this.children[0] ?? null)
  setAttribute = (name: string, value: string) => void this.attrs.set(name, value)
  removeAttribute = (name: string) => void this.attrs.delete(name)
  toggleAttribute = (name: string, on: boolean) => (on ? this.setAttribute(name, '') : this.removeAttribute(name))

  private fits(simple: string): boolean {
    return [...simple.matchAll(PART)].every(([, kind, name = '', attribute, value]) => {
      if (attribute) return value === undefined ? this.attrs.has(attribute) : this.attrs.get(attribute) === value
      if (kind === '#') return this.id === name
      return kind ? this.classes().includes(name) : this.tag === name
    })
  }
  matches(selector: string): boolean {
    return selector.split(',').some((one) => {
      const [last = '', around] = one
        .trim()
        .split(/ (?=\S+$)/)
        .reverse()
      return this.fits(last) && (!around || Boolean(this.parent?.closest(around)))
    })
  }
  closest(selector: string): FakeElement | null {
    return this.matches(selector) ? this : (this.parent?.closest(selector) ?? null)
  }
  querySelectorAll(selector: string): FakeElement[] {
    return this.children.flatMap((child) => [
      ...(child.matches(selector) ? [child] : []),
      ...child.querySelectorAll(selector),
    ])
  }
  contains = (other?: FakeElement): boolean => other === this || this.children.some((child) => child.contains(other))
  querySelector = (selector: string) => this.querySelectorAll(selector)[0] ?? null
  getElementById = (id: string) => this.querySelector(`#${id}`)
  createElement = (tag: string) => new FakeElement(tag)

  /** Tells the page as a browser would: what is listened to there is told of its elements. */
  fire(type: string, more = {}): Event {
    let page: FakeElement = this
    while (page.parent) page = page.parent
    const event = Object.assign(new Event(type, { cancelable: true }), more)
    Object.defineProperty(event, 'target', { value: this })
    page.dispatchEvent(event)
    return event
  }
  click = () => void this.fire('click')
  focus() {}
  scrollIntoView() {}

  override toString(): string {
    const attrs = [...this.attrs].sort().map(([name, value]) => ` ${name}="${value}"`)
    return `<${this.tag}${attrs.join('')}>${this.text}${this.children.join('')}</${this.tag}>`
  }
}
