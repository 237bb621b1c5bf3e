import type { MenuCharges, PriceFault } from './menu-prices.ts'

/** The draft of an imported menu, as the shop server keeps it and the owner reviews it. */

export interface DraftCategory {
  key: string
  name: string
  page?: number
  action: 'create' | 'existing'
  existingId?: string
  low: string[]
}

export interface DraftSize {
  key: string
  name: string
  price: number | null
}

export interface DraftOption {
  name: string
  price: number | null
}

export interface DraftGroup {
  key: string
  name: string
  selection: 'single' | 'multiple'
  min: number
  max: number
  options: DraftOption[]
  itemKeys: string[]
  action: 'create' | 'existing'
  existingId?: string
}

export interface DraftItem {
  key: string
  line: number
  name: string
  description: string
  categoryKey: string
  page?: number
  price: number | null
  variants: DraftSize[]
  groupKeys: string[]
  tags: string[]
  low: string[]
  flags: Array<'scaled' | 'duplicate' | 'same-name' | 'sizes-kept'>
  include: boolean
  action: 'create' | 'update' | 'unchanged' | 'skip'
  error?: PriceFault | 'IMPORT_NAME_MISSING'
  existingId?: string
  duplicateOf?: string
}

export interface MenuDraft {
  version: number
  categories: DraftCategory[]
  items: DraftItem[]
  groups: DraftGroup[]
  charges: MenuCharges
  scaled: boolean
  warnings: Array<{ code: 'IMPORT_PRICES_SCALED' }>
  summary: DraftSummary
  at?: string
}

export interface DraftSummary {
  items: number
  create: number
  update: number
  unchanged: number
  skipped: number
  categories: number
  groups: number
  low: number
}

/** Matches a page, but not `/Type /Pages`, the list of pages. */
const PDF_PAGE = /\/Type\s*\/Page(?=[\s/<>[\](){}%]|$)/g

/** Counts the pages of a PDF, whose bytes were decoded as text. */
export const pdfPageCount = (text: string): number => (text.match(PDF_PAGE) ?? []).length
