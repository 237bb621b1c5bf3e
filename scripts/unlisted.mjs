import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'

const OFFERED =
  /^(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n)?export (?:async )?(?:const|function\*?|class|interface|type) ([\w$]+)/gm

/** Texts that name a file: what imports it, loads it later, or opens it as a page. */
const NAMED = /['"]([^'"\n]+\.ts)['"?]/g
/** Tests, and what serves them alone: they keep nothing alive that the shop doesn't use. */
const FOR_TESTS = /\.test\.ts$|^e2e\/|(?:^|\/)(?:testing(?:\/|\.ts$)|test-|fake-)/
const PROGRAM = /^(?:shared|web|server|dev)\/.*(?<!\.test)\.ts$/

/** Files that no other one names, unless the business's documents name what they offer. */
function unnamedFiles(texts, program, callersOf) {
  const namesOf = new Map(
    texts.map(([file, text]) => {
      const named = [...text.matchAll(NAMED)].flatMap(([, name]) => [
        posix.join(posix.dirname(file), name),
        posix.normalize(name.replace(/^\//, '')),
      ])
      return [file, named]
    }),
  )
  const [byAny, byProgram] = [texts, program].map((callers) => new Set(callers.flatMap(([file]) => namesOf.get(file))))
  return texts.flatMap(([file, text]) => {
    const named = callersOf(file) === texts ? byAny : byProgram
    const isForgotten = PROGRAM.test(file) && !named.has(file) && !text.includes('@public')
    return isForgotten ? `${file}: no file imports it${byAny.has(file) ? ' but tests' : ''}.` : []
  })
}

function mentionsIn(texts) {
  const mentions = new Map()
  for (const [, text] of texts) {
    for (const [word] of text.matchAll(/[\w$]+/g)) mentions.set(word, (mentions.get(word) ?? 0) + 1)
  }
  return mentions
}

/**
 * Names files, and what they offer, that nothing else mentions: they were forgotten where their kind is listed, or are dead.
 * What only tests use is dead too.
 */
export function allListed() {
  const { stdout } = spawnSync('git', ['ls-files', '-z', '-co', '--exclude-standard', '*.ts', '*.mjs', '*.html'])
  const files = String(stdout).split('\0').filter(existsSync)
  const texts = files.map((file) => [file, readFileSync(file, 'utf8')])
  const program = texts.filter(([file]) => !FOR_TESTS.test(file))
  const isTool = (file) => FOR_TESTS.test(file) || file.startsWith('dev/')
  const callersOf = (file) => (isTool(file) ? texts : program)
  const mentions = new Map([texts, program].map((callers) => [callers, mentionsIn(callers)]))
  const unlisted = texts.flatMap(([file, text]) =>
    [...text.matchAll(OFFERED)]
      .filter(([, comment = '', name]) => mentions.get(callersOf(file)).get(name) === 1 && !comment.includes('@public'))
      .map(([, , name]) => `${file}: nobody uses ${name}. Name it where its kind is listed, or delete it.`),
  )
  const forgotten = [...unnamedFiles(texts, program, callersOf), ...unlisted]
  if (forgotten.length) console.log(forgotten.join('\n'))
  return forgotten.length === 0
}
