// It need not do anything: to be there would be enough.
onfetch = () => {};
