// React makes errors while it loads, and to say where, the browser would read all code of the page anew.
delete Error.stackTraceLimit;

const desktop = globalThis.marrovekDesktop;

// A classic script: the answers come while the page's own code is still loading, which takes longer.
if (desktop) {
  const answers = {
    localization: desktop.getLocalizationBootstrap(),
    workspaces: desktop.getInitialWorkspace(),
  };
  for (const answer of Object.values(answers)) answer.catch(() => {}); // whoever needs it hears of the failure
  globalThis.marrovekFirstAnswers = answers;
}
