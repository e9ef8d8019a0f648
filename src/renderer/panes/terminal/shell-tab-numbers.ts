/** The numbers of a session's open shell tabs. */
export class ShellTabNumbers {
  private readonly open: number[] = [];
  private next = 1;
  private selected: number | null = null;

  /** In the order in which they were opened. */
  get list(): readonly number[] {
    return this.open;
  }

  get current(): number | null {
    return this.selected;
  }

  add(): number {
    if (this.open.length === 0) this.next = 1;
    const number = this.next;
    this.next += 1;
    this.open.push(number);
    this.selected = number;
    return number;
  }

  /** There is always a tab: when the last one closes, gives the number of the one that takes its place. */
  close(number: number): number | null {
    const at = this.open.indexOf(number);
    if (at < 0) return null;
    this.open.splice(at, 1);
    if (this.open.length === 0) return this.add();
    if (this.selected === number) this.selected = this.open[Math.min(at, this.open.length - 1)]!;
    return null;
  }

  select(number: number): void {
    if (this.open.includes(number)) this.selected = number;
  }
}
