/*
 * Draws a table and several page headings, and checks the attributes and classes in their markup
 * that the card and phone layouts depend on.
 */
import { beforeEach, expect, test } from 'vitest'
import { setLanguage } from '../i18n.ts'
import { html } from './html.ts'
import { type Buttons, ghost, primary } from './kit.ts'
import { type ListColumn, pageHeading, rowButton, table } from './tables.ts'

// The markup includes translated words, so the language is set before each test.
beforeEach(() => setLanguage('en'))

test('a table’s card starts with its title and initials, and labels only the named columns', () => {
  const columns: ListColumn<string>[] = [
    { label: 'Name', card: 'title', cell: (name) => html`${name}<small>2 items</small>`, initials: (name) => name },
    { label: 'Points', named: true, cell: () => 3 },
    { label: '', card: 'action', cell: () => rowButton('Edit', 'edit-entity') },
  ]
  // "Ayu & Co" gives the initials "A&", escaped in the attribute. "7 Seas" begins with a digit, so
  // its cell gets no `data-initial`.
  const drawn = String(table(columns, ['Ayu & Co', '7 Seas']))
  expect(drawn).toContain('<td data-cell="title" data-initial="A&amp;">Ayu &amp; Co<')
  expect(drawn).toContain('<td data-cell="title">7 Seas<')
  expect(drawn).toContain('<td data-cell="meta" data-label="Points">3</td>')
  expect(drawn).toContain('<span class="row-action-label">Edit</span>')
})

test('a page heading folds all buttons but the primary one on a phone', () => {
  // Returns the classes after `page-heading`: an empty text if there are none, and undefined if no
  // heading is drawn at all.
  const folded = (...actions: Buttons[]) => /page-heading([^"]*)"/.exec(String(pageHeading('', '', actions)))?.[1]
  expect(folded()).toBeUndefined()
  expect(folded(primary('New', 'new'))).toBe('')
  expect(folded(primary('New', 'new'), ghost('Export', 'export'))).toBe(' with-more')
  expect(folded(ghost('Export', 'export'))).toBe(' with-more only-more')
})
