/** A box to sign in, with a finger, a pen or the mouse. */

const STROKE = 3
/** A tap leaves a dot. */
const DOT = 0.1

export interface SignaturePad {
  clear(): void
  /** Nothing was drawn since it was cleared. */
  empty(): boolean
  png(): string
}

export function createSignaturePad(canvas: HTMLCanvasElement): SignaturePad {
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D
  let drawing = false
  let blank = true

  /** Where the finger is, in the pixels of the drawing. */
  function at({ clientX, clientY }: PointerEvent): [x: number, y: number] {
    const { left, top, width, height } = canvas.getBoundingClientRect()
    return [((clientX - left) * canvas.width) / (width || 1), ((clientY - top) * canvas.height) / (height || 1)]
  }

  canvas.addEventListener('pointerdown', (event) => {
    event.preventDefault()
    try {
      canvas.setPointerCapture(event.pointerId)
    } catch {
      // Without it the stroke ends at the edge.
    }
    const [x, y] = at(event)
    Object.assign(pen, { lineWidth: STROKE, lineCap: 'round', lineJoin: 'round' })
    pen.strokeStyle = getComputedStyle(canvas).color
    pen.beginPath()
    pen.moveTo(x, y)
    pen.lineTo(x + DOT, y)
    pen.stroke()
    drawing = true
    blank = false
  })
  canvas.addEventListener('pointermove', (event) => {
    if (!drawing) return
    pen.lineTo(...at(event))
    pen.stroke()
  })
  const stop = () => {
    drawing = false
  }
  for (const end of ['pointerup', 'pointercancel', 'pointerleave']) canvas.addEventListener(end, stop)

  return {
    clear() {
      pen.clearRect(0, 0, canvas.width, canvas.height)
      blank = true
    },
    empty: () => blank,
    png: () => canvas.toDataURL('image/png'),
  }
}
