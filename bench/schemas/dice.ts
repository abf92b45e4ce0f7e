/** Random numbers that a seed repeats. */
export class Dice {
  #state: number;

  constructor(seed: number) {
    this.#state = seed;
  }

  /** From 0 up to 1. */
  throw(): number {
    // The bitwise OR wraps the sum to 32 bits, so the state remains an exact integer however many
    // throws follow.
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The shift by zero makes the number unsigned; divided by 2 ** 32 it stays below 1, so
    // number(5) gives 0 to 4.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  chance(share: number): boolean {
    return this.throw() < share;
  }

  number(below: number): number {
    return Math.floor(this.throw() * below);
  }

  pick<T>(list: readonly T[]): T {
    return list[this.number(list.length)]!;
  }
}
