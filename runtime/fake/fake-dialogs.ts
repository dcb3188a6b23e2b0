import type { Dialogs, MessageBox, PickOptions } from '../port.ts';

/** The user in front of the dialogs. A dialog for which no answer was prepared fails the caller. */
export interface FakeDialogs {
  readonly dialogs: Dialogs;
  readonly boxes: readonly MessageBox[];
  readonly picks: readonly PickOptions[];
  readonly stops: readonly { title: string; text: string }[];
  /** The next message box is answered with the button of this text or index, perhaps later. */
  answerNext(button: Answer<string | number>): void;
  /** The next file dialog gives these paths; none when the user cancels. */
  pickNext(paths: Answer<readonly string[]>): void;
}
type Answer<Value> = Value | Promise<Value>;

export function createFakeDialogs(): FakeDialogs {
  const boxes: MessageBox[] = [];
  const picks: PickOptions[] = [];
  const stops: { title: string; text: string }[] = [];
  const answers: Answer<string | number>[] = [];
  const paths: Answer<readonly string[]>[] = [];

  const dialogs: Dialogs = Object.freeze({
    async ask(box: MessageBox) {
      boxes.push(box);
      const answer = answers.shift();
      if (answer === undefined) throw new Error(`No answer was prepared for the box "${box.message}".`);
      const button = await answer;
      const index = typeof button === 'number' ? button : box.buttons.indexOf(button);
      if (box.buttons[index] === undefined) throw new Error(`The box "${box.message}" has no "${button}".`);
      return index;
    },
    async pick(options: PickOptions) {
      picks.push(options);
      const answer = paths.shift();
      if (answer === undefined) throw new Error('No answer was prepared for a file dialog.');
      return answer;
    },
    stop: (title: string, text: string) => void stops.push({ title, text }),
  });

  return Object.freeze({
    dialogs,
    boxes,
    picks,
    stops,
    answerNext: (button: Answer<string | number>) => void answers.push(button),
    pickNext: (chosen: Answer<readonly string[]>) => void paths.push(chosen),
  });
}
