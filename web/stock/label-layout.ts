import { ean13Modules, isEan13 } from '../../shared/catalogue/ean13.ts'
import type { Label } from '../../shared/stock/labels.ts'
import { t } from '../i18n.ts'
import { attributes, html, type Markup } from '../ui/html.ts'

/** Labels as they are printed: in millimetres on a sheet, in whole dots on a thermal roll. */

export const DOTS_PER_MM = 8

interface PresetSize {
  width: number
  height: number
  /** Distance between two labels of a pre-cut roll. */
  gap: number
  /** Width of the narrowest bar. */
  module: number
  /** Blank above and below, and at the sides. */
  margins?: readonly [number, number]
}

/**
 * Sizes in millimetres. On a roll a bar is 3 or 4 whole dots wide: a scanner reads no half dots. Printers leave some 4
 * mm blank at each edge of a sheet.
 */
export const LABEL_PRESETS = {
  thermal58: { kind: 'thermal', dots: 384, width: 48, height: 30, gap: 2, module: 0.375 },
  thermal80: { kind: 'thermal', dots: 576, width: 72, height: 40, gap: 2, module: 0.5 },
  a4: { kind: 'sheet', width: 70, height: 37.1, gap: 0, module: 0.33, margins: [4.4, 5], columns: 3, rows: 8 },
} as const
export type LabelPresetId = keyof typeof LABEL_PRESETS

export const isLabelPreset = (id: unknown): id is LabelPresetId =>
  typeof id === 'string' && Object.hasOwn(LABEL_PRESETS, id)

export interface LabelOptions {
  sku?: boolean
  store?: boolean
}

/** `px` stands for the dots of a printer. */
type LabelUnit = 'mm' | 'px'

/** The app draws labels on a separate page, without the client's style sheets. */
export const LABEL_CSS = [
  '.lbl{overflow:hidden;background:#fff;color:#000;font-family:Arial,Helvetica,sans-serif}',
  '.lbl-in{box-sizing:border-box;display:flex;flex-direction:column;justify-content:space-between}',
  '.lbl-top{display:flex;justify-content:space-between;gap:.6em;line-height:1.2}',
  '.lbl-top>span{overflow:hidden;text-overflow:ellipsis;white-space:nowrap}',
  '.lbl-top>:last-child{flex:none;max-width:60%}',
  '.lbl-name{display:-webkit-box;overflow:hidden;font-weight:700;line-height:1.15;-webkit-box-orient:vertical;-webkit-line-clamp:2}',
  '.lbl-price{font-weight:800;line-height:1.1;white-space:nowrap}',
  '.lbl-code{display:flex;justify-content:center;align-items:flex-end}',
  '.lbl-plain{font-family:monospace;letter-spacing:1px}',
].join('')

// ---------- the code ----------

/** In modules. Without the blank margins a scanner doesn't find the code. */
const QUIET_LEFT = 11
const QUIET_RIGHT = 7
const CODE_MODULES = 95
const BAR_HEIGHT = 22
const GUARD_DEPTH = 5
const CODE_HEIGHT = 31
const CODE_WIDTH = QUIET_LEFT + CODE_MODULES + QUIET_RIGHT

const isGuard = (index: number) => index < 3 || (index > 44 && index < 50) || index > 91
const roundDecimals = (value: number) => Number(value.toFixed(3))

export function barcodeSVG(
  code: string,
  { module = 1, unit = 'px' }: { module?: number; unit?: LabelUnit } = {},
): Markup {
  const modules = ean13Modules(code)
  const bars: Markup[] = []
  for (let index = 0; index < CODE_MODULES; index++) {
    if (modules[index] !== '1') continue
    const first = index
    while (modules[index + 1] === '1' && isGuard(index + 1) === isGuard(first)) index++
    const height = BAR_HEIGHT + (isGuard(first) ? GUARD_DEPTH : 0)
    bars.push(html`<rect x="${QUIET_LEFT + first}" y="0" width="${index - first + 1}" height="${height}"/>`)
  }
  const digits = (from: number, to: number, x: number) =>
    html`<text x="${x}" y="30" textLength="40" lengthAdjust="spacing">${code.slice(from, to)}</text>`
  const size = (value: number) => `${roundDecimals(value * module)}${unit}`
  const attrs = attributes({
    xmlns: 'http://www.w3.org/2000/svg',
    class: 'lbl-barcode',
    'data-barcode': code,
    viewBox: `0 0 ${CODE_WIDTH} ${CODE_HEIGHT}`,
    width: size(CODE_WIDTH),
    height: size(CODE_HEIGHT),
    'shape-rendering': 'crispEdges',
  })
  return html`<svg ${attrs}><g fill="#000">${bars}</g><g fill="#000" font-family="monospace" font-size="8.5"><text x="5" y="30" text-anchor="middle">${code[0]}</text>${digits(1, 7, 15)}${digits(7, 13, 62)}</g></svg>`
}

// ---------- one label ----------

const MAX_FONT_FACTOR = 1.35
const BASE_HEIGHT = 30

export const labelName = ({ name, variantName }: Pick<Label, 'name' | 'variantName'>): string =>
  variantName ? `${name} · ${variantName}` : name

export function labelHTML(
  label: Label,
  { width, height, gap, module, margins = [1.2, 1.5] }: PresetSize,
  { unit = 'mm', sku = false, store = false }: LabelOptions & { unit?: LabelUnit } = {},
): Markup {
  const size = (mm: number) => (unit === 'px' ? `${Math.round(mm * DOTS_PER_MM)}px` : `${roundDecimals(mm)}mm`)
  const factor = Math.min(height / BASE_HEIGHT, MAX_FONT_FACTOR)
  const font = (mm: number) => `font-size:${size(mm * factor)}`
  const style = (...rules: string[]) => attributes({ style: rules.join(';') })

  const [shop, reference] = [store ? label.store : '', sku ? label.sku : '']
  const top =
    (shop || reference) &&
    html`<div class="lbl-top" ${style(font(2.2), `height:${size(2.8 * factor)}`)}><span>${shop}</span><span>${reference}</span></div>`

  const bars = () => barcodeSVG(label.barcode, { module: unit === 'px' ? module * DOTS_PER_MM : module, unit })
  const plain = () => label.barcode && html`<span class="lbl-plain" ${style(font(3))}>${label.barcode}</span>`
  const inner = style(`height:${size(height)}`, `padding:${margins.map(size).join(' ')}`)
  const outer = style(`width:${size(width)}`, `height:${size(height + gap)}`)
  return html`<div class="lbl" data-label-item="${label.itemId}" ${outer}><div class="lbl-in" ${inner}>${top}<div class="lbl-name" ${style(font(2.9))}>${labelName(label)}</div><div class="lbl-price" ${style(font(4.2))}>${label.priceText}</div><div class="lbl-code">${isEan13(label.barcode) ? bars() : plain()}</div></div></div>`
}

// ---------- many ----------

/** Limit of the tills' printers, in dots. */
const MAX_JOB_HEIGHT = 15_000
const MAX_JOB_LABELS = 50

const chunks = <Row>(rows: readonly Row[], size: number): Row[][] =>
  Array.from({ length: Math.ceil(rows.length / size) }, (_, index) => rows.slice(index * size, (index + 1) * size))

/**
 * Print jobs for a thermal printer. With `labelStock`, the labels are pre-cut: nothing is fed between two jobs, or the
 * next one would start in the middle of a label.
 */
export function thermalJobs(
  labels: readonly Label[],
  presetId: string,
  { labelStock = true, ...options }: LabelOptions & { labelStock?: boolean } = {},
) {
  const preset = isLabelPreset(presetId) ? LABEL_PRESETS[presetId] : null
  if (preset?.kind !== 'thermal') throw new Error(t('labels.unknownPreset'))
  const pitch = Math.round((preset.height + preset.gap) * DOTS_PER_MM)
  const labelsPerJob = Math.max(1, Math.min(MAX_JOB_LABELS, Math.floor(MAX_JOB_HEIGHT / pitch)))
  return chunks(labels, labelsPerJob).map((rows) => ({
    payload: {
      html: rows.map((label) => labelHTML(label, preset, { ...options, unit: 'px' }).text).join(''),
      css: `body{margin:0;background:#fff}${LABEL_CSS}`,
      text: rows.map((label) => [labelName(label), label.priceText, label.barcode].join('\n')).join('\n\n'),
      ...(labelStock && ({ feedLines: false, tail: 0 } as const)),
    },
    widthDots: preset.dots,
    heightDots: rows.length * pitch,
    count: rows.length,
  }))
}

/** For the browser's print dialog: one label per page, or full sheets. */
export function printSheetHTML(labels: readonly Label[], presetId: string, options: LabelOptions = {}): Markup {
  if (!isLabelPreset(presetId)) throw new Error(t('labels.unknownPreset'))
  const preset = LABEL_PRESETS[presetId]
  const renderLabel = (label: Label) => labelHTML(label, { ...preset, gap: 0 }, options)
  if (preset.kind === 'thermal')
    return html`${labels.map((label) => html`<section class="lbl-page">${renderLabel(label)}</section>`)}`
  const { columns, rows, width, height } = preset
  const grid = [
    'display:grid',
    `width:${columns * width}mm`,
    `grid-template-columns:repeat(${columns},${width}mm)`,
    `grid-auto-rows:${height}mm`,
  ].join(';')
  const pages = chunks(labels, columns * rows)
  return html`${pages.map((page) => html`<section class="lbl-page" ${attributes({ style: grid })}>${page.map(renderLabel)}</section>`)}`
}

export function pageSize(presetId: LabelPresetId): string {
  const { kind, width, height } = LABEL_PRESETS[presetId]
  return kind === 'sheet' ? 'A4' : `${width}mm ${height}mm`
}

/** Leaves out the gap between labels. */
export const previewHTML = (label: Label, presetId: LabelPresetId, options: LabelOptions): Markup =>
  labelHTML(label, { ...LABEL_PRESETS[presetId], gap: 0 }, options)
