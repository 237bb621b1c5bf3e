import type { Settings } from '../schemas/settings.ts'

/** Text for printers that print text, and markup with its styles for the others. */
export interface PrintPayload {
  text: string
  /** Printed as a QR code. */
  qr?: string
  html: string
  css: string
}

/** Receipt printers have a single code page: no long dashes, no arrows and no non-breaking spaces. */
const ASCII_REPLACEMENTS: Readonly<Record<string, string>> = {
  '→': '->',
  '×': 'x',
  '…': '...',
  '’': "'",
  '“': '"',
  '”': '"',
}

export const printerText = (text: string): string =>
  text
    .replace(/[\u2010-\u2015\u2212]/g, '-')
    .replace(/[\u00a0\u2009\u202f]/g, ' ')
    .replace(/[→×…’“”]/g, (sign) => ASCII_REPLACEMENTS[sign] ?? sign)

export const withPrinterText = (payload: PrintPayload): PrintPayload => ({
  ...payload,
  text: printerText(payload.text),
})

const DOTS_58_MM = 384
const DOTS_80_MM = 576

export function printerConfig(settings: Partial<Settings>) {
  const { printerType = 'system', printerAddress: address = '', printerPort = 9100, paperWidth } = settings
  return {
    type: printerType === 'network' ? 'tcp' : printerType,
    host: address,
    id: address,
    port: Number(printerPort),
    widthDots: paperWidth === 58 ? DOTS_58_MM : DOTS_80_MM,
    cut: true,
  }
}

/** Frames of the banners on copies and bills. Originals have none. */
const BAND_CSS = '.receipt-copy,.receipt-bill{border:1px dashed #000;padding:6px;margin-bottom:12px;text-align:center}'

/** Complete styles: the app renders the markup on a page without the client's style sheets. */
export const ORIGINAL_CSS = [
  'body{margin:0;background:#fff;color:#000;font-family:monospace}',
  '.receipt{padding:12px;font-size:12px;overflow-wrap:anywhere}',
  '.receipt-center{text-align:center}',
  '.receipt-center>div{white-space:pre-line}',
  '.receipt h2{margin:0;font-size:22px}',
  '.receipt-row{display:flex;flex-wrap:wrap;justify-content:space-between;gap:0 12px;padding:9px 0}',
  '.receipt-row>:first-child:not(:last-child){flex:1 1 0;min-width:min-content;overflow-wrap:break-word}',
  '.receipt-row>:last-child{flex:none;max-width:100%;margin-left:auto;text-align:right}',
  '.receipt-line>:first-child:not(:last-child){min-width:10em;overflow-wrap:anywhere}',
  '.receipt-total{font-size:16px;font-weight:bold}',
  '.receipt-strong{font-weight:bold}',
  '.receipt-state{margin:6px 0;padding:6px;border:1px solid #000;text-align:center}',
  '.receipt hr{margin:16px 0;border:0;border-top:1px dashed #000}',
  '.receipt-line-note,.muted{display:block;font-size:10px}',
  '.receipt pre{margin:0;font:inherit;white-space:pre-wrap}',
  '.receipt-logo{max-width:160px;max-height:90px}',
].join('')

export const PAPER_CSS = ORIGINAL_CSS + BAND_CSS
