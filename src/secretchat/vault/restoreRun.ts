export interface RestoreRun {
  readonly at: number;
}
