/*
 * Checks that `update` turns a page drawn from one markup into the page of the next, without
 * needing a browser. A small fake element parses markup text into a tree, offers the members of a
 * DOM element and prints itself back as text. One test compares that text with a page drawn anew,
 * the other compares the elements themselves.
 */
import { expect, test } from 'vitest'
import { html, type Markup } from './html.ts'
import { live, update } from './live.ts'

/** As much of a page as a redraw touches; markup here holds no text beside elements. */
class FakeElement {
  parent: FakeElement | null = null
  children: FakeElement[] = []
  text = ''
  tag: string
  attrs = new Map<string, string>()
  ownerDocument = { activeElement: null, createElement: () => new FakeElement('template') }
  isConnected = true
  constructor(tag: string) {
    this.tag = tag
  }
  /**
   * Keeps a stack of open elements: a start tag adds a child and pushes it, an end tag pops it,
   * and text goes to the innermost. So `<b>tea</b>` gives a `b` with the text "tea". Every element
   * needs its end tag, or what follows would land inside it.
   */
  set innerHTML(source: string) {
    const open: FakeElement[] = [this]
    for (const [, end, tag = '', attrs = '', text] of source.matchAll(/<(\/?)(\w+)([^>]*)>|([^<]+)/g)) {
      const inside = open.at(-1) as FakeElement
      if (text) inside.text += text
      else if (end) open.pop()
      else {
        const child = new FakeElement(tag)
        for (const [, name = '', value = ''] of attrs.matchAll(/([\w-]+)="([^"]*)"/g)) child.attrs.set(name, value)
        inside.insertBefore(child, null)
        open.push(child)
      }
    }
  }
  get content() {
    return { firstElementChild: this.children[0] }
  }
  get childElementCount() {
    return this.children.length
  }
  insertBefore(child: FakeElement, next: FakeElement | null) {
    child.parent = this
    this.children.splice(next ? this.children.indexOf(next) : this.children.length, 0, child)
  }
  remove() {
    this.parent?.children.splice(this.parent.children.indexOf(this), 1)
  }
  /**
   * The new element goes in first, since its place is found through the old one.
   */
  replaceWith(other: FakeElement) {
    this.parent?.insertBefore(other, this)
    this.remove()
  }
  setAttribute = (name: string, value: string) => void this.attrs.set(name, value)
  removeAttribute = (name: string) => void this.attrs.delete(name)
  /**
   * Attributes are sorted, so the order in which they were set makes no difference to a
   * comparison.
   */
  toString(): string {
    const attrs = [...this.attrs].sort().map(([name, value]) => ` ${name}="${value}"`)
    return `<${this.tag}${attrs.join('')}>${this.text}${this.children.join('')}</${this.tag}>`
  }
}

function drawn(markup: Markup): FakeElement {
  const page = new FakeElement('body')
  page.innerHTML = markup.text
  return page
}

const line = (name: string, count: number) => live('li', { class: name }, html`<b>${name}</b>`, html`<i>${count}</i>`)
/**
 * Without lines the list is null and left out, which makes the footer the first child instead of
 * the second.
 */
const ticket = (lines: Record<string, number>, note?: string) =>
  live(
    'section',
    { class: Object.keys(lines).length ? 'ticket' : 'ticket is-empty', title: note },
    Object.keys(lines).length
      ? live(
          'ul',
          {},
          Object.entries(lines).map(([name, count]) => line(name, count)),
        )
      : null,
    html`<footer>${Object.values(lines).reduce((sum, count) => sum + count, 0)}</footer>`,
  )

test('a page brought up to date reads like one drawn anew', () => {
  const steps = [
    ticket({}),
    ticket({ tea: 1 }),
    ticket({ tea: 2 }, 'to go'),
    ticket({ tea: 2, cake: 1, soup: 1 }),
    ticket({ tea: 2, soup: 1 }),
    ticket({ rice: 1, tea: 2, soup: 3 }, 'table 4'),
    ticket({ soup: 3 }),
    ticket({}),
  ]
  const page = drawn(steps[0] as Markup)
  // The same page goes through all steps, so what one update leaves behind meets the next. The
  // first step is only drawn.
  for (const [at, next] of steps.entries()) {
    if (at) update(page.children[0] as never, steps[at - 1] as Markup, next)
    expect(String(page)).toBe(String(drawn(next)))
  }
})

test('what did not change stays the very element', () => {
  const [before, after] = [ticket({ tea: 1, cake: 1 }), ticket({ tea: 1, cake: 2 })]
  const page = drawn(before)
  const linesOf = () => page.children[0]?.children[0]?.children ?? []
  const [tea, cake] = linesOf()
  const name = cake?.children[0]
  update(page.children[0] as never, before, after)
  // Equal structure would also hold for new elements, so `toBe` checks identity: only the count of
  // the cake changed, and its name must survive.
  expect(linesOf()).toEqual([tea, cake])
  expect(linesOf()[0]).toBe(tea)
  expect(linesOf()[1]?.children[0]).toBe(name)
})
