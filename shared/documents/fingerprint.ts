const hex = (lane: number) => lane.toString(16).padStart(8, '0')

/** A hash of 16 hexadecimal digits, to compare texts without storing them. It doesn't protect against forgery. */
export function fingerprint(text: string | null | undefined): string {
  let high = 0xcbf29ce4
  let low = 0x84222325
  for (let index = 0; index < (text?.length ?? 0); index++) {
    const unit = text?.charCodeAt(index) ?? 0
    high = Math.imul(high ^ unit, 0x01000193) >>> 0
    low = Math.imul(low ^ unit, 0x01005a42) >>> 0
  }
  return hex(high) + hex(low)
}
