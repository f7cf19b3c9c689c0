/** "1 day", "3 days". Words that take more than an "s" bring their own plural. */
export function plural(n: number, word: string, many = `${word}s`): string {
  return `${n} ${n === 1 ? word : many}`;
}
