import { attributes, html, type Markup } from './html.ts'
import { qrMatrix } from './qr-code.ts'

/** Light modules around the symbol: without them no camera finds it. */
const QUIET = 4

/** A text as a QR code that stays sharp at any size and needs no network. */
export function qrSvg(text: string, { label = '', className = 'qr' } = {}): Markup {
  const matrix = qrMatrix(text)
  const side = matrix.length + 2 * QUIET
  const runs = matrix.flatMap((row, y) =>
    [...row.map(Number).join('').matchAll(/1+/g)].map(
      ({ index, 0: run }) => `M${index + QUIET} ${y + QUIET}h${run.length}v1h-${run.length}z`,
    ),
  )
  const name = attributes(label ? { role: 'img', 'aria-label': label } : { role: 'img', 'aria-hidden': 'true' })
  return html`<svg class="${className}" xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${side} ${side}" shape-rendering="crispEdges" ${name}><rect width="${side}" height="${side}" fill="#fff"/><path d="${runs.join('')}" fill="#000"/></svg>`
}
