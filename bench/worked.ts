/** The time that this process has worked, in ms; others that keep the machine busy don't count. */
export function worked(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
