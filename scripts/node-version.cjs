/** Runs before all else, on any Node.js there is: one that is too old couldn't even read the rest. */

const { engines } = require('../package.json')

const [major, minor] = process.versions.node.split('.').map(Number)
const ranges = engines.node.split('||').map((range) => {
  const [, kind, first, second] = /(\^|>=)(\d+)\.(\d+)/.exec(range)
  const isNewer = kind === '>=' && major > Number(first)
  return {
    runs: isNewer || (major === Number(first) && minor >= Number(second)),
    text: `${first}.${second} or later${kind === '^' ? ` of version ${first}` : ''}`,
  }
})

if (!ranges.some(({ runs }) => runs)) {
  const needed = ranges.map(({ text }) => text).reverse()
  console.error(
    `\nThis needs Node.js ${needed.join(', or ')}. Here is ${process.versions.node}: get another one from https://nodejs.org\n`,
  )
  process.exit(1)
}
