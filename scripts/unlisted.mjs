import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'

const OFFERED =
  /^(\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n)?export (?:async )?(?:const|function\*?|class|interface|type) ([\w$]+)/gm

/** Names what a file offers and nothing else mentions: it was forgotten where its kind is listed, or is dead. */
export function allListed() {
  const { stdout } = spawnSync('git', ['ls-files', '-z', '-co', '--exclude-standard', '*.ts', '*.mjs', '*.html'])
  const files = String(stdout).split('\0').filter(existsSync)
  const texts = files.map((file) => [file, readFileSync(file, 'utf8')])
  const mentions = new Map()
  for (const [, text] of texts) {
    for (const [word] of text.matchAll(/[\w$]+/g)) mentions.set(word, (mentions.get(word) ?? 0) + 1)
  }
  const unlisted = texts.flatMap(([file, text]) =>
    [...text.matchAll(OFFERED)]
      .filter(([, comment = '', name]) => mentions.get(name) === 1 && !comment.includes('@public'))
      .map(([, , name]) => `${file}: nobody uses ${name}. Name it where its kind is listed, or delete it.`),
  )
  if (unlisted.length) console.log(unlisted.join('\n'))
  return unlisted.length === 0
}
