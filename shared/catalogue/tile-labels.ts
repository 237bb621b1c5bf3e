import { groupBy } from '../core/groups.ts'
import type { Item } from '../schemas/items.ts'

/** The two to four signs that stand for an item without a picture, worked out so that no two look alike. */

const SMALL_WORDS = new Set(
  'de du des la le les au aux et en the of and an with for dan isi untuk dengan yang di ke'.split(' '),
)
/** Dropped right after a number: "600 ml" says no more than "600". */
const UNITS = new Set('ml cl l lt ltr g gr gram kg mg oz cm mm m pcs pc x pack pk'.split(' '))
const PIECES = /\d+(?:[.,]\d+)?|\p{L}+/gu
const LONGEST = 4
const DIGITS = 3

interface NameParts {
  words: string[]
  /** Digits of the first number. */
  number: string
  numberFirst: boolean
}

function parts(name: string): NameParts {
  const words: string[] = []
  const numbers: string[] = []
  let numberFirst = false
  let afterNumber = false
  for (const [piece] of name.normalize('NFC').matchAll(PIECES)) {
    const isNumber = /^\d/.test(piece)
    if (isNumber) {
      numberFirst ||= !words.length && !numbers.length
      numbers.push(piece.replace(/[.,]/g, ''))
    } else if (!(afterNumber && UNITS.has(piece.toLowerCase()))) {
      words.push(piece)
    }
    afterNumber = isNumber
  }
  const telling = words.filter((word) => !SMALL_WORDS.has(word.toLowerCase()))
  return { words: telling.length ? telling : words, number: numbers[0] ?? '', numberFirst }
}

/** Every label the name could have, the shortest first. */
function candidates(name: string): string[] {
  const { words, number, numberFirst } = parts(name)
  const [one = [], two = [], three = []] = words.map((word) => [...word])
  const capital = (word: readonly string[]) => (word[0] ?? '').toLocaleUpperCase()
  const small = (sign: string | undefined) => (sign ?? '').toLocaleLowerCase()
  const [first, second] = [capital(one), capital(two)]

  let letters = ['']
  if (two.length) {
    letters = [
      first + second,
      first + small(one[1]) + second,
      first + second + (three.length ? capital(three) : small(two[1])),
      first + second + small(two[1]),
    ]
  } else if (one.length) {
    letters = [first + small(one[1]), first + small(one[1]) + small(one[2]), first + small(one.at(-1))]
  }

  const withNumber = (text: string) => {
    if (!text) return number.slice(0, DIGITS) || '?'
    const digit = number.slice(0, 1)
    return numberFirst ? digit + text : text + digit
  }
  const found = letters.map(withNumber)
  const digits = number.slice(0, DIGITS)
  if (number.length > 1) found.push(numberFirst ? digits + first : first + digits)
  return found.map((label) => [...label].slice(0, LONGEST).join(''))
}

export const tileLabel = (name: string): string => candidates(name)[0] ?? '?'

interface Candidate {
  item: Pick<Item, 'id' | 'name'>
  labels: string[]
}

const same = (label: string) => label.toLocaleUpperCase()
const nth = ({ labels }: Candidate, place: number) => labels[place] ?? labels.at(-1) ?? '?'

/** The first form of label by which a whole group of like names can be told apart. */
function commonForm(group: readonly Candidate[], taken: ReadonlySet<string>): string[] | null {
  const longest = Math.max(...group.map(({ labels }) => labels.length))
  for (let place = 1; place < longest; place++) {
    const labels = group.map((entry) => nth(entry, place))
    const forms = new Set(labels.map(same))
    if (forms.size === group.length && [...forms].every((form) => !taken.has(form))) return labels
  }
  return null
}

/** Without one, each item takes the first label that is still free. */
function oneByOne(group: readonly Candidate[], taken: ReadonlySet<string>): string[] {
  const given = new Set(taken)
  return group.map(({ labels }, place) => {
    const label = labels.slice(place ? 1 : 0).find((form) => !given.has(same(form))) ?? labels[0] ?? '?'
    given.add(same(label))
    return label
  })
}

/** The label of each item by its id. Always over the whole catalogue, so that a search never changes one. */
export function tileLabels(items: ReadonlyArray<Pick<Item, 'id' | 'name'>>): Map<string, string> {
  const { compare } = new Intl.Collator()
  const all = items.map((item): Candidate => ({ item, labels: candidates(item.name) }))
  const groups = groupBy(all, ({ labels }) => same(labels[0] ?? '?'))

  const result = new Map<string, string>()
  const taken = new Set<string>()
  const give = (group: readonly Candidate[], labels: readonly string[]) => {
    for (const [place, { item }] of group.entries()) {
      result.set(item.id, labels[place] as string)
      taken.add(same(labels[place] as string))
    }
  }
  const shared: [string, Candidate[]][] = []
  for (const [form, group] of groups) {
    if (group.length > 1) shared.push([form, group])
    else give(group, [nth(group[0], 0)])
  }
  for (const [, group] of shared.sort(([one], [other]) => (one < other ? -1 : 1))) {
    group.sort(({ item: one }, { item: other }) => compare(one.name, other.name) || compare(one.id, other.id))
    give(group, commonForm(group, taken) ?? oneByOne(group, taken))
  }
  return result
}
