/** CPU time of this process in ms, which doesn't include other work on the machine. */
export function worked(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
