import { RecentSaves } from './recent-saves.ts';

export interface TextVersion {
  readonly content: string;
  readonly version: string | null;
}

/** More answers in a row are not lost while storage still works. */
const MAX_UNCONFIRMED_TEXTS = 16;
/** An agent makes many changes in a row, and each can be undone. */
const MAX_CHANGES_OF_OTHERS = 16;
/** A program that takes out the same words so often, although nobody has typed meanwhile, means it. */
const MAX_OVERRULINGS = 3;

/** What storage holds of a document, and what tells the user's own texts there from those of others. */
export class StoredText {
  #current: TextVersion;
  /** Texts whose writes have failed; each may have been stored all the same. */
  #unconfirmed: readonly string[] = [];
  /** What the user had in front of them before each of somebody else's changes. */
  #beforeOthers: readonly string[] = [];
  /** What the file held until the user has just undone such a change. */
  #undoneText: string | null = null;
  readonly #recentSaves = new RecentSaves();
  #overrulings = 0;

  constructor(current: TextVersion) {
    this.#current = current;
  }

  get current(): TextVersion {
    return this.#current;
  }

  isSurely(content: string): boolean {
    return content === this.#current.content && this.#unconfirmed.length === 0;
  }

  isOwn(content: string): boolean {
    return content === this.#current.content || this.#unconfirmed.includes(content);
  }

  /** Nobody is about to write an older text over it. */
  get isSettled(): boolean {
    return this.#recentSaves.areOver;
  }

  confirm(before: TextVersion, saved: TextVersion): void {
    const hasUndoneOthers = this.#beforeOthers.includes(saved.content);
    this.#undoneText = hasUndoneOthers ? before.content : null;
    if (hasUndoneOthers) this.#recentSaves.forget();
    else this.#recentSaves.add(before.content, saved.content);
    this.#hold(saved);
  }

  noteChangeOfOthers(shownBefore: string): void {
    this.#beforeOthers = [...this.#beforeOthers, shownBefore].slice(-MAX_CHANGES_OF_OTHERS);
  }

  doubt(content: string): void {
    this.#unconfirmed = [...this.#unconfirmed, content].slice(-MAX_UNCONFIRMED_TEXTS);
  }

  /** The user has given them up. One that was stored all the same is now a text like anybody else's. */
  forgetUnconfirmed(): void {
    this.#unconfirmed = [];
  }

  noteTyping(): void {
    this.#overrulings = 0;
    this.#recentSaves.noteTyping();
  }

  /** A program works on the file until this is called again. It begins with all that is saved by now. */
  noteProgram(isAtWork: boolean): void {
    if (isAtWork) this.#recentSaves.forget();
    this.#recentSaves.stopTime(isAtWork);
  }

  /** The next text is wanted, also where it lacks what was just saved. */
  expectOther(): void {
    this.#recentSaves.forget();
  }

  /**
   * Goes on from what storage holds now, unless that is somebody else's text and `merge` cannot put it together with what
   * the user has typed since `base`.
   *
   * @returns "restored" when the other text lacked what was saved: then the two have to be stored once more.
   */
  follow(
    { content, version }: TextVersion,
    hasUnstoredEdits: boolean,
    merge: (base: string, isBaseSure: boolean) => boolean,
  ): 'known' | 'merged' | 'restored' | 'theirs' {
    const next = { content, version: version ?? this.#current.version };
    if (this.isOwn(content)) {
      this.#hold(next);
      return 'known';
    }
    const base = this.findTextBehind(content);
    const lacksSaved = base !== this.#current.content;
    if (base === null || !(hasUnstoredEdits || lacksSaved)) return 'theirs';
    if ((lacksSaved && this.#overrulings === MAX_OVERRULINGS) || !merge(base, !lacksSaved)) return 'theirs';
    if (lacksSaved) this.#overrulings += 1;
    this.adopt(next);
    return lacksSaved ? 'restored' : 'merged';
  }

  /** Null when nobody can tell from which text somebody else's has come. */
  findTextBehind(content: string): string | null {
    if (content === this.#undoneText) return null; // they may well have made their change again
    return this.#recentSaves.findTextBehind(content, this.#current.content);
  }

  /** Somebody else's text: programs go on from that. */
  adopt(text: TextVersion): void {
    this.#undoneText = null;
    this.#recentSaves.addOther(this.#current.content, text.content);
    this.#hold(text);
  }

  #hold(text: TextVersion): void {
    this.#current = text;
    this.#unconfirmed = [];
  }
}
