// Short names for people to read, fit for folders and branches.
import { randomInt } from "node:crypto"

const qualities =
  "amber bold brave bright brisk calm clear clever cosy crisp curious eager early fair gentle glad golden happy humble " +
  "jolly keen kind lively lucky mellow merry mild misty neat nimble noble patient playful polite proud quick quiet " +
  "rapid silent silver smooth snowy steady sunny swift tidy tiny warm wild wise witty young"
const things =
  "acorn badger bay beacon birch breeze brook canyon cedar cliff cloud comet creek dawn delta falcon fern field finch " +
  "forest fox garden glade harbor heron hill island lagoon lake lantern lynx maple meadow moon orchard otter owl panda " +
  "pebble pine planet pond raven reef river robin sparrow star stone tiger valley willow"
const pick = (words: string) => {
  const list = words.split(" ")
  return list[randomInt(list.length)]!
}

export const Slug = {
  create: () => `${pick(qualities)}-${pick(things)}`,
  /** A text without a letter or digit gets a random one. */
  from: (text: string): string =>
    text
      .normalize("NFKC")
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu)
      ?.join("-") ?? Slug.create(),
}
