/*
 * Builds one layout from a shift's report and renders it in three forms, so that paper, message
 * and page can't differ in content. zReportDocument fills the layout with a head, the facts of the
 * shift and the sections from zReportSections; asText, asMessage and asMarkup then each walk
 * through it in the same order. Only the printer's text has a fixed width, which wrapText,
 * textLine and centerText keep.
 */
import { printerText } from '../../shared/documents/paper.ts'
import { DEFAULT_BUSINESS_NAME } from '../../shared/documents/presentation.ts'
import type { ShiftReport } from '../../shared/reports/shift.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { type RefusedMoney, type ZRow, type ZSection, type ZWords, zReportSections, zTime } from './z-sections.ts'

/** The report that closes a shift: fixed-width text for a printer, a message, and markup with styles of its own. */

export interface ZOptions extends ZWords {
  /**
   * Left out, it becomes the default name. An empty string stays empty.
   */
  businessName?: string
  /** Columns of the printer's text. */
  width?: number
  /**
   * An instant, formatted by the same `date` as the opening and closing times.
   */
  printedAt: string
}

const DEFAULT_WIDTH = 32

/**
 * Fills lines word by word and cuts a word that is longer than a whole line. The width must be at
 * least 1, since at 0 the cutting would never end. An empty text gives one empty line, so callers
 * can rely on a last line.
 */
function wrapText(text: string, width: number): string[] {
  const lines: string[] = []
  // Null means that no word was taken yet. An empty string is a line already begun, so spaces at
  // the start of a text are kept.
  let line: string | null = null
  for (const word of text.split(' ')) {
    let remaining = word
    const joined: string = line === null ? remaining : `${line} ${remaining}`
    if (joined.length <= width) {
      line = joined
      continue
    }
    if (line !== null) lines.push(line)
    // With a width of 32, a word of 40 characters gives a line of 32 and leaves 8, to which the
    // next words are added. A word of exactly 32 isn't cut, so no empty line follows it.
    for (; remaining.length > width; remaining = remaining.slice(width)) lines.push(remaining.slice(0, width))
    line = remaining
  }
  return [...lines, line ?? '']
}

/** Aligns a value at the right edge of its label's last line, or on the next line if both don't fit. */
export function textLine(label: string, value: string, width: number): string {
  // Converted before it is measured, because the padding has to count the characters that are
  // really printed.
  const lines = wrapText(printerText(label), width)
  const amount = printerText(value)
  const last = lines.at(-1) ?? ''
  const padding = width - last.length - amount.length
  // At least one space must part label and value. Otherwise the value goes below, at the right
  // edge, and is wrapped only if it has spaces to break at.
  if (padding >= 1) lines[lines.length - 1] = last + ' '.repeat(padding) + amount
  else lines.push(...(amount.includes(' ') ? wrapText(amount, width) : [amount]).map((part) => part.padStart(width)))
  return lines.join('\n')
}

/**
 * Pads on the left alone, and rounds down: 5 characters on 32 columns get 13 spaces.
 */
const centerText = (text: string, width: number): string[] =>
  wrapText(printerText(text), width).map((line) => ' '.repeat(Math.floor((width - line.length) / 2)) + line)

/** Sent with the markup to printers that draw a page, far from the client's own styles. */
const Z_CSS = [
  'body{margin:0;background:#fff;color:#000;font-family:monospace}',
  '.receipt{padding:12px;font-size:12px}',
  '.receipt-center{text-align:center}',
  '.receipt h2{margin:0 0 4px;font-size:20px}',
  '.receipt h3{margin:0 0 6px;font-size:12px;text-transform:uppercase}',
  '.z-title{font-weight:bold;font-size:14px}',
  '.receipt-row{display:flex;justify-content:space-between;gap:12px;margin:6px 0}',
  '.z-strong{font-weight:bold}',
  '.receipt hr{margin:12px 0;border:0;border-top:1px dashed #000}',
  '.muted{font-size:10px}',
].join('')

/**
 * What the three forms share. Its texts are translated and formatted already, but neither wrapped
 * nor escaped, as that differs by form.
 */
interface Layout {
  businessName: string
  head: readonly [title: string, store: string, shift: string]
  info: ZRow[]
  sections: ZSection[]
  /**
   * If empty, all three forms leave out the note along with its label.
   */
  note: string
}

function asText(
  { businessName, head, info, sections, note }: Layout,
  { tr, width = DEFAULT_WIDTH, ...words }: ZOptions,
) {
  // A dashed line as wide as the paper, before each block and at the end of the last section or
  // note.
  const rule = '-'.repeat(width)
  const line = ({ label, value }: ZRow) => textLine(label, value, width)
  // The empty string at the end gives the last line its line break. Strong rows look like others
  // here, because plain text has no bold.
  return [
    ...[businessName, ...head].flatMap((text) => centerText(text, width)),
    rule,
    ...info.map(line),
    ...sections.flatMap(({ title, rows }) => [
      rule,
      ...wrapText(printerText(title).toUpperCase(), width),
      ...rows.map(line),
    ]),
    ...(note ? [rule, ...wrapText(printerText(`${tr('zreport.note')}: ${note}`), width)] : []),
    rule,
    ...wrapText(printerText(tr('zreport.printedAt', { date: zTime(words, words.printedAt) })), width),
    '',
  ].join('\n')
}

/**
 * Stars around a line make it bold in messaging apps. Nothing is wrapped, as the reader's screen
 * does that.
 */
function asMessage({ businessName, head, info, sections, note }: Layout, { tr }: ZOptions): string {
  const [title, store, shift] = head
  const line = ({ label, value, strong }: ZRow) => (strong ? `*${label}: ${value}*` : `${label}: ${value}`)
  return [
    `*${businessName} · ${title}*`,
    `${store} · ${shift}`,
    ...info.map(line),
    ...sections.flatMap((section) => ['', `*${section.title}*`, ...section.rows.map(line)]),
    ...(note ? ['', `${tr('zreport.note')}: ${note}`] : []),
  ].join('\n')
}

function asMarkup({ businessName, head, info, sections, note }: Layout, { tr, ...words }: ZOptions): Markup {
  const [title, ...subtitles] = head
  // `look` is used as a class name as it stands. Labels and values can hold text that users typed,
  // and the html template escapes them.
  const line = ({ label, value, strong, look }: ZRow) =>
    html`<div class="${classes('receipt-row', strong && 'z-strong', look)}"><span>${label}</span><span>${value}</span></div>`
  const parts = [
    html`<div class="receipt-center"><h2>${businessName}</h2><div class="z-title">${title}</div>${subtitles.map((text) => html`<div>${text}</div>`)}</div>`,
    html`<hr>${info.map(line)}`,
    sections.map((section) => html`<hr><h3>${section.title}</h3>${section.rows.map(line)}`),
    note && html`<hr><p class="z-note">${tr('zreport.note')} : ${note}</p>`,
    html`<hr><div class="receipt-center muted receipt-fine">${tr('zreport.printedAt', { date: zTime(words, words.printedAt) })}</div>`,
  ]
  return html`<article class="receipt z-report">${parts}</article>`
}

export function zReportDocument(report: ShiftReport, rejected: RefusedMoney, options: ZOptions) {
  // `staffName` and `storeName` are needed for the head and the facts here; the sections get the
  // whole options and take their own.
  const { tr, staffName, storeName, businessName = DEFAULT_BUSINESS_NAME } = options
  const { id, storeId, staffId, openedAt, closedAt, closed, note } = report
  // The id is cut to its last 8 characters. `closed`, and not the presence of a closing time,
  // decides whether the shift is shown as still open.
  const layout: Layout = {
    businessName,
    head: [tr('zreport.title'), storeName(storeId), `${tr('zreport.shift')} #${id.slice(-8)}`],
    info: [
      { label: tr('zreport.operator'), value: staffName(staffId) },
      { label: tr('zreport.opened'), value: zTime(options, openedAt) },
      { label: tr('zreport.closed'), value: closed ? zTime(options, closedAt) : tr('zreport.stillOpen') },
    ],
    sections: zReportSections(report, rejected, options),
    note,
  }
  return {
    text: asText(layout, options),
    share: asMessage(layout, options),
    html: asMarkup(layout, options),
    css: Z_CSS,
  }
}

/**
 * Derived from the function, so a new form of the report is part of the type at once.
 */
export type ZDocument = ReturnType<typeof zReportDocument>
