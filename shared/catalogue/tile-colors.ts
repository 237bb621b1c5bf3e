import type { Category } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'

/** The two colours of a tile without a photo. */
interface TileColors {
  bg: string
  fg: string
}

/** In degrees. The eye can tell them apart, even side by side. */
const HUES = [4, 24, 42, 88, 136, 162, 186, 204, 226, 252, 282, 322]
const NEUTRAL: TileColors = { bg: 'hsl(80, 8%, 86%)', fg: 'hsl(80, 10%, 18%)' }
const DARK_TEXT = '#111111'
const LIGHT_TEXT = '#ffffff'
/** Relative luminance of the dark text, plus the 0.05 of the contrast formula. */
const DARK_LUMINANCE = 0.0556
const GREY_SPREAD = 0.08

/** 32-bit FNV-1a over code points: the same item has the same colour on every device. */
function hash(text: string): number {
  let value = 2166136261
  for (const character of text) value = Math.imul(value ^ (character.codePointAt(0) ?? 0), 16777619)
  return value >>> 0
}

const tintForHue = (hue: number): TileColors => ({ bg: `hsl(${hue}, 52%, 86%)`, fg: `hsl(${hue}, 62%, 18%)` })
const tintForText = (text: string) => tintForHue(HUES[hash(text) % HUES.length] as number)

/** Red, green and blue from 0 to 1. Null unless the text is `#rrggbb`. */
function parseColor(color: string | null | undefined): [number, number, number] | null {
  const hex = /^\s*#([0-9a-f]{6})\s*$/i.exec(color ?? '')?.[1]
  if (!hex) return null
  const channel = (start: number) => Number.parseInt(hex.slice(start, start + 2), 16) / 255
  return [channel(0), channel(2), channel(4)]
}

function textColorOn(rgb: readonly [number, number, number]): string {
  const linear = (channel: number) => (channel <= 0.03928 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4)
  const [red, green, blue] = rgb
  const luminance = 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue) + 0.05
  return luminance / DARK_LUMINANCE >= 1.05 / luminance ? DARK_TEXT : LIGHT_TEXT
}

/** A light tint of the same hue. Greys have no hue, and get a neutral one. */
function tintForColor([red, green, blue]: readonly [number, number, number]): TileColors {
  const highest = Math.max(red, green, blue)
  const spread = highest - Math.min(red, green, blue)
  if (spread < GREY_SPREAD) return NEUTRAL
  let sixth = 4 + (red - green) / spread
  if (highest === red) sixth = ((green - blue) / spread + 6) % 6
  else if (highest === green) sixth = 2 + (blue - red) / spread
  return tintForHue(Math.round(sixth * 60))
}

type ColoredItem = Pick<Item, 'id' | 'name' | 'color'>
type ColoredCategory = Pick<Category, 'id'> & Partial<Pick<Category, 'name' | 'color'>>

/**
 * Uses the item's own colour, if set. Else returns a tint: that of the category, if given, or one derived from the
 * item's id.
 */
export function tileColors(item: ColoredItem, category?: ColoredCategory | null): TileColors {
  const itemColor = parseColor(item.color)
  if (itemColor) return { bg: (item.color as string).trim(), fg: textColorOn(itemColor) }
  if (!category) return tintForText(item.id || item.name)
  const categoryColor = parseColor(category.color)
  return categoryColor ? tintForColor(categoryColor) : tintForText(category.id || category.name || '')
}
