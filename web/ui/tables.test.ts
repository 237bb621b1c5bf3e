import { beforeEach, expect, test } from 'vitest'
import { setLanguage, t } from '../i18n.ts'
import { html } from './html.ts'
import { ghost, primary } from './kit.ts'
import { pageHeading, table, tableColumns } from './tables.ts'

beforeEach(() => setLanguage('en'))

test('the headers say what each column is on a card', () => {
  const headers = ['', t('common.customer'), t('common.category'), t('common.total'), 'Points', '']
  expect(tableColumns(headers).map(({ kind, plain, optional }) => [kind, plain, optional])).toEqual([
    ['select', false, false],
    ['title', true, false],
    ['meta', true, true],
    ['amount', false, false],
    ['meta', false, false],
    ['action', false, false],
  ])
})

test('rows carry their columns, initials and the label of their button', () => {
  const edit = html`<td><button data-action="edit-entity">Edit</button></td>`
  const rows = ['Ayu & Co', '7 Seas'].map(
    (name) => html`<tr><td>${name}<small>2 items</small></td><td>3</td>${edit}</tr>`,
  )
  const drawn = String(table(['Name', 'Points', ''], rows))
  expect(drawn).toContain('class="table-wrap as-cards"')
  expect(drawn).toContain('<td data-cell="title" data-initial="A&amp;">Ayu &amp; Co<')
  expect(drawn).toContain('<td data-cell="title">7 Seas<')
  expect(drawn).toContain('<td data-cell="meta" data-label="Points">3</td>')
  expect(drawn).toContain('<span class="row-action-label">Edit</span>')
})

test('a caller that labels its cells keeps its rows', () => {
  const row = html`<tr><td data-label="Name">Ayu</td></tr>`
  const drawn = String(table(['Name'], [row]))
  expect(drawn).toContain(String(row))
  expect(drawn).not.toContain('as-cards')
})

test('a phone folds every page button but the primary one', () => {
  const folded = (...actions: Parameters<typeof html>[1][]) =>
    /page-heading([^"]*)"/.exec(String(pageHeading('', '', actions)))?.[1]
  expect(folded()).toBeUndefined()
  expect(folded(primary('New', 'new'))).toBe('')
  expect(folded(primary('New', 'new'), ghost('Export', 'export'))).toBe(' with-more')
  expect(folded(ghost('Export', 'export'))).toBe(' with-more only-more')
})
