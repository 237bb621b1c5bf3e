/*
 * Turns item names into short tile labels. Each name is split into words and a number, from which
 * a list of candidate labels is built. Items whose first candidate is shared with no other item
 * take it at once. Each group that shares one then looks for a later form that separates all its
 * members, and failing that, the members pick one after another. Keys of the labels given out are
 * collected on the way, so the order in which groups are handled affects the result.
 */
import { groupBy } from '../core/groups.ts'
import type { Item } from '../schemas/items.ts'

/** Labels of up to four characters for items without a picture, chosen so that no two look alike. */

const SMALL_WORDS = new Set(
  'de du des la le les au aux et en the of and an with for dan isi untuk dengan yang di ke'.split(' '),
)
/** Dropped right after a number: "600 ml" says no more than "600". */
const UNITS = new Set('ml cl l lt ltr g gr gram kg mg oz cm mm m pcs pc x pack pk'.split(' '))
const PIECE_PATTERN = /\d+(?:[.,]\d+)?|\p{L}+/gu
const MAX_LENGTH = 4
const MAX_DIGITS = 3

interface NameParts {
  words: string[]
  /** Digits of the first number. */
  number: string
  numberFirst: boolean
}

function parseName(name: string): NameParts {
  const words: string[] = []
  const numbers: string[] = []
  let numberFirst = false
  let isAfterNumber = false
  // Without NFC, an accent stored as a separate mark would end the word early, because the pattern
  // matches letters only.
  for (const [piece] of name.normalize('NFC').matchAll(PIECE_PATTERN)) {
    const isNumber = /^\d/.test(piece)
    if (isNumber) {
      // Small words still count here, so "isi 3 Donat" doesn't start with its number and becomes
      // "Do3", not "3Do".
      numberFirst ||= !words.length && !numbers.length
      numbers.push(piece.replace(/[.,]/g, ''))
    } else if (!(isAfterNumber && UNITS.has(piece.toLowerCase()))) {
      words.push(piece)
    }
    isAfterNumber = isNumber
  }
  // A name made of small words only keeps them, or it would have no letters to show.
  const significantWords = words.filter((word) => !SMALL_WORDS.has(word.toLowerCase()))
  return { words: significantWords.length ? significantWords : words, number: numbers[0] ?? '', numberFirst }
}

/** Possible labels of a name, the preferred one first. */
function labelCandidates(name: string): string[] {
  const { words, number, numberFirst } = parseName(name)
  const [firstWord = [], secondWord = [], thirdWord = []] = words.map((word) => [...word])
  const upperInitial = (word: readonly string[]) => (word[0] ?? '').toLocaleUpperCase()
  const lowerCase = (character: string | undefined) => (character ?? '').toLocaleLowerCase()
  const [firstInitial, secondInitial] = [upperInitial(firstWord), upperInitial(secondWord)]

  let letters = ['']
  if (secondWord.length) {
    // "Nasi Goreng" gives NG, NaG, NGo and NGo: without a third word, the last two are the same.
    letters = [
      firstInitial + secondInitial,
      firstInitial + lowerCase(firstWord[1]) + secondInitial,
      firstInitial + secondInitial + (thirdWord.length ? upperInitial(thirdWord) : lowerCase(secondWord[1])),
      firstInitial + secondInitial + lowerCase(secondWord[1]),
    ]
  } else if (firstWord.length) {
    letters = [
      firstInitial + lowerCase(firstWord[1]),
      firstInitial + lowerCase(firstWord[1]) + lowerCase(firstWord[2]),
      firstInitial + lowerCase(firstWord.at(-1)),
    ]
  }

  const withNumber = (text: string) => {
    if (!text) return number.slice(0, MAX_DIGITS) || '?'
    const digit = number.slice(0, 1)
    return numberFirst ? digit + text : text + digit
  }
  const labels = letters.map(withNumber)
  const digits = number.slice(0, MAX_DIGITS)
  // Separates sizes with the same first digit: "Mineral Water 600 ml" and "Mineral Water 650 ml"
  // match in all forms above, but differ here as M600 and M650.
  if (number.length > 1) labels.push(numberFirst ? digits + firstInitial : firstInitial + digits)
  // Upper-casing can lengthen a character, as "ß" becomes "SS", so the length is cut at the end,
  // by code points.
  return labels.map((label) => [...label].slice(0, MAX_LENGTH).join(''))
}

export const tileLabel = (name: string): string => labelCandidates(name)[0] ?? '?'

interface Candidate {
  item: Pick<Item, 'id' | 'name'>
  labels: string[]
}

/**
 * Labels that differ only in case count as equal. "Croissant" (Cr) and "Coca Roti" (CR) therefore
 * form one group, and end up as Cro and CoR.
 */
const labelKey = (label: string) => label.toLocaleUpperCase()
const nthLabel = ({ labels }: Candidate, index: number) => labels[index] ?? labels.at(-1) ?? '?'

/**
 * Finds labels of the same form, such as two letters of the first word, that tell all names of a group apart. Null if
 * there are none.
 */
function distinctLabels(group: readonly Candidate[], usedKeys: ReadonlySet<string>): string[] | null {
  const longest = Math.max(...group.map(({ labels }) => labels.length))
  // Starts at 1 because the whole group shares label 0. Members with fewer labels repeat their
  // last one.
  for (let index = 1; index < longest; index++) {
    const labels = group.map((entry) => nthLabel(entry, index))
    const keys = new Set(labels.map(labelKey))
    if (keys.size === group.length && [...keys].every((key) => !usedKeys.has(key))) return labels
  }
  return null
}

/** Gives each item the first of its labels that is still free. */
function assignOneByOne(group: readonly Candidate[], takenKeys: ReadonlySet<string>): string[] {
  const usedKeys = new Set(takenKeys)
  // Only the first member tries the shared label, which is used from then on. A member with no
  // free label gets its first one again: a fourth "Es Teh" finds ET, EsT and ETe used, and is ET
  // too.
  return group.map(({ labels }, index) => {
    const label =
      labels.slice(index ? 1 : 0).find((candidate) => !usedKeys.has(labelKey(candidate))) ?? labels[0] ?? '?'
    usedKeys.add(labelKey(label))
    return label
  })
}

/** Labels by item id. Pass the whole catalogue, so that a search doesn't change them. */
export function tileLabels(items: ReadonlyArray<Pick<Item, 'id' | 'name'>>): Map<string, string> {
  const { compare } = new Intl.Collator()
  const entries = items.map((item): Candidate => ({ item, labels: labelCandidates(item.name) }))
  const groups = groupBy(entries, ({ labels }) => labelKey(labels[0] ?? '?'))

  const labelsById = new Map<string, string>()
  const usedKeys = new Set<string>()
  const assignLabels = (group: readonly Candidate[], labels: readonly string[]) => {
    for (const [index, { item }] of group.entries()) {
      labelsById.set(item.id, labels[index] as string)
      usedKeys.add(labelKey(labels[index] as string))
    }
  }
  // Groups wait until all unshared labels are in `usedKeys`, or they could pick one that a later
  // single item is about to get.
  const sharedLabels: [string, Candidate[]][] = []
  for (const [key, group] of groups) {
    if (group.length > 1) sharedLabels.push([key, group])
    else assignLabels(group, [nthLabel(group[0], 0)])
  }
  for (const [, group] of sharedLabels.sort(([a], [b]) => (a < b ? -1 : 1))) {
    // Sorting by name, then id, makes the result independent of the input order. It has to come
    // first, since labels are matched to members by position.
    group.sort(({ item: a }, { item: b }) => compare(a.name, b.name) || compare(a.id, b.id))
    assignLabels(group, distinctLabels(group, usedKeys) ?? assignOneByOne(group, usedKeys))
  }
  return labelsById
}
