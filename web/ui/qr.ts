import { correction, generate, mode } from 'lean-qr'
import { attributes, html, type Markup } from './html.ts'

/** A card that is creased or dirty is still read with a seventh of its code gone. */
const LEVEL = { minCorrectionLevel: correction.M, maxCorrectionLevel: correction.M }
const MAX_BYTES = 2_331

/** Light modules around the symbol, without which cameras don't find it. */
const QUIET_ZONE = 4

/** Drawn on the device, so it needs no network. */
export function qrSvg(text: string, { label = '', className = 'qr' } = {}): Markup {
  const bytes = new TextEncoder().encode(text)
  if (bytes.length > MAX_BYTES) throw new Error('QR_TOO_LONG')
  // As plain bytes: not every reader knows the mark for UTF-8 that a text would get.
  const code = generate(mode.bytes(bytes), LEVEL)
  const places = [...Array(code.size).keys()]
  const side = code.size + 2 * QUIET_ZONE
  const rowAt = (y: number) => places.map((x) => Number(code.get(x, y))).join('')
  const runs = places.flatMap((y) =>
    [...rowAt(y).matchAll(/1+/g)].map(
      ({ index, 0: run }) => `M${index + QUIET_ZONE} ${y + QUIET_ZONE}h${run.length}v1h-${run.length}z`,
    ),
  )
  const labelAttrs = attributes(label ? { role: 'img', 'aria-label': label } : { role: 'img', 'aria-hidden': 'true' })
  return html`<svg class="${className}" xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${side} ${side}" shape-rendering="crispEdges" ${labelAttrs}><rect width="${side}" height="${side}" fill="#fff"/><path d="${runs.join('')}" fill="#000"/></svg>`
}
