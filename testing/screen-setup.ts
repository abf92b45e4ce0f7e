// Runs before every screen test file. Where it finds these two, React's development build records
// each render for the browser's developer tools, which nobody has open. Its warnings stay.
Reflect.deleteProperty(console, "timeStamp");
Reflect.deleteProperty(console, "createTask");
