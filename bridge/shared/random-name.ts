/**
 * Builds three-part names by drawing one word from each list, independently of the others. The
 * lists are split once, when the module loads. That happens above the definition of the splitting
 * function, which works because function declarations are hoisted; a const arrow function in its
 * place would throw at load.
 */
const adjectives = words(`
  happy gentle brave clever swift bright calm nimble sleepy fluffy wild tiny bold wise merry quick
  busy silent cozy jolly playful friendly curious peaceful silly dazzling graceful elegant cosmic
  whispering dancing sparkling mystical vibrant radiant dreamy patient energetic vigilant sincere
  electric stellar lunar serene mighty magical neon azure crimson emerald golden jade crystal snuggly
  glowing wandering whistling bubbling floating flying hopping
`);

const animals = words(`
  fox panda rabbit wolf bear owl koala beaver ferret squirrel zebra tiger lynx lemur penguin otter
  hedgehog deer badger raccoon turtle dolphin eagle falcon parrot capybara axolotl narwhal wombat
  meerkat platypus mongoose chinchilla quokka alpaca chameleon ocelot manatee puffin shiba sloth gecko
  hummingbird mantis jellyfish pangolin okapi binturong tardigrade beluga kiwi velkrin salamander
  seahorse kookaburra gibbon jackrabbit lobster iguana tamarin armadillo starfish walrus phoenix
  griffin dragon unicorn kraken
`);

const verbs = words(`
  run hop dash zoom skip jump glow play chirp buzz flip flit soar dive swim climb sprint wiggle twirl
  pounce bop spin hum roll blink skid kick drift bloom burst slide bounce crawl sniff peek scurry
  nudge snap swoop roam trot dart yawn snore hug nap chase rest wag bob beam cheer
`);

function words(text: string): string[] {
  // Without the trim, the line breaks inside the backticks would add an empty word at both ends,
  // and a name could read "-fox-run".
  return text.trim().split(/\s+/);
}

/** A name such as "happy-fox-run"; it may be taken already. */
export function generateRandomName(): string {
  // The random number stays below 1, so the index never reaches the list's length.
  return [adjectives, animals, verbs]
    .map((list) => list[Math.floor(Math.random() * list.length)])
    .join("-");
}
