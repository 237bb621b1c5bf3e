/** A canvas for signatures by finger, pen or mouse. */

const STROKE = 3
/** A tap leaves a dot. */
const DOT = 0.1

export interface SignaturePad {
  clear(): void
  empty(): boolean
  png(): string
}

export function createSignaturePad(canvas: HTMLCanvasElement): SignaturePad {
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D
  let isDrawing = false
  let isBlank = true

  /** In pixels of the canvas. */
  function pointerPosition({ clientX, clientY }: PointerEvent): [x: number, y: number] {
    const { left, top, width, height } = canvas.getBoundingClientRect()
    // The canvas may be shown at another size than it has pixels: 150 across one that is 300 wide
    // on the page and 600 in pixels gives x = 300. A canvas without a size on the page divides by
    // 1 instead of 0.
    return [((clientX - left) * canvas.width) / (width || 1), ((clientY - top) * canvas.height) / (height || 1)]
  }

  canvas.addEventListener('pointerdown', (event) => {
    event.preventDefault()
    try {
      canvas.setPointerCapture(event.pointerId)
    } catch {
      // Without capture, a stroke ends at the edge.
    }
    const [x, y] = pointerPosition(event)
    Object.assign(pen, { lineWidth: STROKE, lineCap: 'round', lineJoin: 'round' })
    // Read anew for each stroke, so that the ink follows the canvas's current text colour.
    pen.strokeStyle = getComputedStyle(canvas).color
    pen.beginPath()
    pen.moveTo(x, y)
    pen.lineTo(x + DOT, y)
    pen.stroke()
    isDrawing = true
    isBlank = false
  })
  canvas.addEventListener('pointermove', (event) => {
    if (!isDrawing) return
    // The path goes on from pointerdown, so the whole stroke so far is drawn again with each move.
    pen.lineTo(...pointerPosition(event))
    pen.stroke()
  })
  const stop = () => {
    isDrawing = false
  }
  for (const end of ['pointerup', 'pointercancel', 'pointerleave']) canvas.addEventListener(end, stop)

  return {
    clear() {
      pen.clearRect(0, 0, canvas.width, canvas.height)
      isBlank = true
    },
    empty: () => isBlank,
    png: () => canvas.toDataURL('image/png'),
  }
}
