import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { outOfOrder } from './rooms.mjs'

const OFFERED =
  /^(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n)?export (?:async )?(?:const|function\*?|class|interface|type) ([\w$]+)/gm

/** Texts that name a file: what imports it, loads it later, or opens it as a page. */
const NAMED = /['"]([^'"\n]+\.ts)['"?]/g
/** Tests, and what serves them alone: they keep nothing alive that the shop doesn't use. */
const FOR_TESTS = /\.test\.ts$|^e2e\/|(?:^|\/)(?:testing(?:\/|\.ts$)|test-|fake-)/
const PROGRAM = /^(?:shared|web|server|dev)\/.*(?<!\.test)\.ts$/
/** Other programs start them, and know what they offer by its name alone. */
const TOOLS = /^(?:dev|scripts)\//

/** What a factory gives, as the last thing that it does: names alone, or each on its line. */
const FACTORY = /^export function create\w+[\s\S]*?^}/gm
const GIVEN = /\n {2}return \{( .+ |\n[\s\S]*?\n {2})\}[^\n]*\n\}$/
const INSIDE = /\[.*?\]|\(.*?\)|\{.*?\}/g
const MEMBER = /(?:^ |, |\n {4}(?:get )?)([\w$]+)/g

/** The files that name each file, with what they say. */
function readersIn(texts) {
  const readers = new Map()
  for (const [file, text] of texts) {
    const named = [...text.matchAll(NAMED)].flatMap(([, name]) => [
      posix.join(posix.dirname(file), name),
      posix.normalize(name.replace(/^\//, '')),
    ])
    for (const name of new Set(named)) readers.set(name, [...(readers.get(name) ?? []), text])
  }
  return readers
}

const mentions = (text, word) =>
  text.match(new RegExp(`(?<![\\w$])${word.replaceAll('$', '\\$')}(?![\\w$])`, 'g'))?.length ?? 0

/** Members of what factories give that no other file mentions, and the factory itself reads nowhere. */
function givenInVain(texts) {
  const files = new Map()
  for (const [file, text] of texts) {
    for (const word of new Set(text.match(/[\w$]+/g))) files.set(word, files.has(word) ? null : file)
  }
  const program = texts.filter(([file]) => PROGRAM.test(file) && !FOR_TESTS.test(file))
  return program.flatMap(([file, text]) =>
    [...text.matchAll(FACTORY)].flatMap(([factory]) => {
      const given = GIVEN.exec(factory)?.[1].replace(INSIDE, '') ?? ''
      const members = [...given.matchAll(MEMBER)].map(([, name]) => name)
      const isPublic = (name) => new RegExp(`@public\\s+\\*/\\s+(?:(?:async|function|const) )*${name}\\b`).test(text)
      const isRead = (name) => files.get(name) !== file || text.includes(`.${name}`) || isPublic(name)
      return members
        .filter((name) => !isRead(name))
        .map((name) => `${file}: nobody reads ${name} of what it gives: keep it inside.`)
    }),
  )
}

/**
 * Names files that nobody imports, and what files offer to nobody: forgotten where its kind is listed, or dead. What only tests
 * use is dead too, unless the business's documents name it. And it names rules that stand in the wrong folder.
 */
export function allListed() {
  const { stdout } = spawnSync('git', ['ls-files', '-z', '-co', '--exclude-standard', '*.ts', '*.mjs', '*.html'])
  const paths = String(stdout).split('\0').filter(existsSync)
  const texts = paths.map((file) => [file, readFileSync(file, 'utf8')])
  const byAny = readersIn(texts)
  const byProgram = readersIn(texts.filter(([file]) => !FOR_TESTS.test(file)))
  const forgotten = texts.flatMap(([file, text]) => {
    const isTool = TOOLS.test(file)
    const importers = (isTool || FOR_TESTS.test(file) ? byAny : byProgram).get(file) ?? []
    const readers = isTool ? texts.flatMap(([other, said]) => (other === file ? [] : said)) : importers
    const isAlone = PROGRAM.test(file) && !importers.length && !text.includes('@public')
    const unused = [...text.matchAll(OFFERED)].filter(
      ([, comment = '', name]) =>
        mentions(text, name) === 1 && !comment.includes('@public') && !readers.some((reader) => mentions(reader, name)),
    )
    return [
      ...(isAlone ? [`${file}: no file imports it${byAny.has(file) ? ' but tests' : ''}.`] : []),
      ...unused.map(([, , name]) => `${file}: nobody uses ${name}. Name it where its kind is listed, or delete it.`),
    ]
  })
  forgotten.push(...givenInVain(texts), ...outOfOrder(texts))
  if (forgotten.length) console.log(forgotten.join('\n'))
  return forgotten.length === 0
}
