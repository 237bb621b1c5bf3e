const hex = (lane: number) => lane.toString(16).padStart(8, '0')

/** Tells whether two texts are the same without keeping them: 16 hexadecimal digits. No protection against forgery. */
export function fingerprint(text: string | null | undefined): string {
  let high = 0xcbf29ce4
  let low = 0x84222325
  for (let at = 0; at < (text?.length ?? 0); at++) {
    const unit = text?.charCodeAt(at) ?? 0
    high = Math.imul(high ^ unit, 0x01000193) >>> 0
    low = Math.imul(low ^ unit, 0x01005a42) >>> 0
  }
  return hex(high) + hex(low)
}
