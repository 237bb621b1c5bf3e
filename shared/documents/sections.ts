import { findById } from '../core/validate.ts'
import type { SaleRow } from '../receipts/rows.ts'
import { saleTipTotal } from '../sale/tips.ts'
import { runHooks } from '../schemas/hooks.ts'
import { UI_LANGUAGES, type UiLanguage } from '../schemas/languages.ts'
import type { State } from '../state/model.ts'

/** The blocks of a document in printing order; plugins put theirs before the footer. */

export const DOCUMENT_TYPES = ['receipt', 'bill', 'kitchen', 'zreport', 'label'] as const
export type PrintedType = (typeof DOCUMENT_TYPES)[number]

export const SECTIONS: Readonly<Record<PrintedType, readonly string[]>> = {
  receipt: ['header', 'status', 'lines', 'totals', 'payments', 'footer'],
  bill: ['header', 'lines', 'totals', 'footer'],
  kitchen: ['status', 'lines', 'note'],
  zreport: ['header', 'totals', 'payments', 'note'],
  label: ['lines'],
}

export interface Section {
  kind: string
  title?: string
  lines?: readonly unknown[]
}

/** A section that brings its own words, ready to print. */
interface PrintableSection {
  kind: string
  title?: string
  lines: string[]
}

/** The text of the section `ticket.openedBy`. It is here, like the tip's, so that no renderer has to know it. */
export const OPENED_BY_TEXT: Readonly<Record<UiLanguage, string>> = {
  id: 'Dibuka oleh {name}',
  en: 'Opened by {name}',
  fr: 'Ouvert par {name}',
}
export const TIP_TEXT: Readonly<Record<UiLanguage, string>> = {
  id: 'Tip {amount} (di luar total)',
  en: 'Tip {amount} (not in the total)',
  fr: 'Pourboire {amount} (hors total)',
}

const PRINTABLE_KIND = /^[A-Za-z][A-Za-z0-9_]*\.[A-Za-z0-9_.-]+$/

/** Fields that the core sections read from any document's source. */
interface SectionSource {
  id?: string | null
  type?: string
  ticketId?: string | null
  storeId?: string | null
  openedBy?: string
}

function chooseText(texts: Readonly<Record<UiLanguage, string>>, state: State, language: string | undefined): string {
  const supported = [language, state.settings?.receiptLanguage].find((code) =>
    UI_LANGUAGES.includes(code as UiLanguage),
  )
  return texts[(supported as UiLanguage) ?? 'id']
}

/** The id of the person who opened the ticket. Sales store it; bills and slips read it from their ticket. */
export function openedByOf(state: State, type: PrintedType, source: SectionSource): string | null {
  if (type !== 'receipt' && type !== 'bill' && type !== 'kitchen') return null
  if (source.openedBy) return source.openedBy
  return (type !== 'receipt' && findById(state.tickets, source.ticketId)?.createdBy) || null
}

export function openedByLine(state: State, staffId: string, language?: string): string {
  const name = findById(state.staff, staffId)?.name || staffId
  return chooseText(OPENED_BY_TEXT, state, language).replace('{name}', () => name)
}

function tipLine(state: State, type: PrintedType, source: SectionSource, language?: string): string {
  if (type !== 'receipt' || source.type !== 'SALE') return ''
  const tip = saleTipTotal(state, source as SaleRow)
  if (tip <= 0) return ''
  const amount = `Rp ${String(tip).replace(/\B(?=(\d{3})+$)/g, '.')}`
  return chooseText(TIP_TEXT, state, language).replace('{amount}', amount)
}

interface SectionOptions {
  storeId?: string | null | undefined
  language?: string | undefined
  /** The document being built, for plugins that read it. */
  document?: object
}

/** The ordered sections of a document, with those that the active plugins add. */
export function documentSections(
  state: State | null,
  type: PrintedType,
  source: SectionSource,
  { storeId, language, document }: SectionOptions = {},
): Section[] {
  const base = SECTIONS[type].map((kind): Section => ({ kind }))
  if (!state) return base
  const openedBy = openedByOf(state, type, source)
  const tip = tipLine(state, type, source, language)
  const coreSections: Section[] = [
    ...(openedBy ? [{ kind: 'ticket.openedBy', lines: [openedByLine(state, openedBy, language)] }] : []),
    ...(tip ? [{ kind: 'tip.line', lines: [tip] }] : []),
  ]
  const footerIndex = SECTIONS[type].indexOf('footer')
  base.splice(footerIndex < 0 ? base.length : footerIndex, 0, ...coreSections)
  const store = storeId ?? source.storeId ?? null
  return runHooks('receipt.sections', state, base, { storeId: store, source, type, ...(document && { document }) })
}

/** Also true for the ticket's opener and for the tip, which bring their text as the sections of plugins do. */
export function isPluginSection(row: Section): row is Section & { lines: readonly unknown[] } {
  return PRINTABLE_KIND.test(row?.kind) && Array.isArray(row.lines) && nonEmptyLines(row.lines).length > 0
}

const nonEmptyLines = (lines: readonly unknown[]) =>
  lines.map((line) => String(line ?? '')).filter((line) => line.trim())

export function pluginSectionRows(sections: readonly Section[]): PrintableSection[] {
  return sections.filter(isPluginSection).map(({ kind, title, lines }) => ({
    kind,
    ...(title && { title: String(title) }),
    lines: nonEmptyLines(lines),
  }))
}

/** One text for each printed line, with the titles. */
export function pluginSectionText(sections: readonly Section[]): string[] {
  return pluginSectionRows(sections).flatMap(({ title, lines }) => (title ? [title, ...lines] : lines))
}

/** Only the printable sections, for renderers that read the sale itself instead of its document. */
export function pluginSections(
  state: State | null | undefined,
  source: SectionSource | null | undefined,
  { type = 'receipt', storeId }: { type?: PrintedType; storeId?: string | null } = {},
): PrintableSection[] {
  if (!state || !source || !DOCUMENT_TYPES.includes(type)) return []
  return pluginSectionRows(documentSections(state, type, source, { storeId }))
}
